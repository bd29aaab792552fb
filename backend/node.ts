// Imported before all else: an older Node stops somewhere in the middle of it.
const [major, minor] = process.versions.node.split('.').map(Number) as [number, number]
if (major < 20 || (major === 20 && minor < 19)) {
  console.error(`Fieldhand needs Node 24 or newer, or at least 20.19. This is Node ${process.versions.node}.`)
  process.exit(1)
}
