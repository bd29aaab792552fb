// Imported first, because an older Node would fail somewhere in the other files. With 21, and 22.0 to 22.11, npm leaves out what builds the pages.
const [major, minor] = process.versions.node.split('.').map(Number) as [number, number]
const least: Record<number, number> = { 20: 19, 22: 12 }
if (major < 23 && !(minor >= least[major]!)) {
  console.error(
    `Fieldhand needs Node 24 or newer; 20.19 and 22.12 will do. This is Node ${process.versions.node}. Install another one, and run "npm ci" again.`,
  )
  process.exit(1)
}
