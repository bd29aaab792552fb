// Ends the program with a message if Node is too old. Programs import this file first, because an older Node would fail in one of the other files.
// Node 21, and 22.0 to 22.11, are refused because npm leaves out packages there that the build needs.
const [major, minor] = process.versions.node.split('.').map(Number) as [number, number]
/** The first minor version that will do, by the major one: 20.19 and 22.12. */
const leastMinor: Record<number, number> = { 20: 19, 22: 12 }
if (major < 23 && !(minor >= leastMinor[major]!)) {
  console.error(
    `Fieldhand needs Node 24 or newer; 20.19 and 22.12 will do. This is Node ${process.versions.node}. Install another one, and run "npm ci" again.`,
  )
  process.exit(1)
}
