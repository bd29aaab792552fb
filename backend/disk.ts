// What is called written is on the disk, and not only on its way there: else it goes with the power.
import { closeSync, fsyncSync, openSync, readdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Folders can't be waited for everywhere. */
const waitsForFolders = process.platform !== 'win32'

function sync(path: string): void {
  const isFolder = statSync(path).isDirectory()
  if (isFolder && !waitsForFolders) return
  const file = openSync(path, isFolder ? 'r' : 'r+')
  fsyncSync(file)
  closeSync(file)
}

/** Gives a folder its name once the disk has all that is in it. */
export function moveWhole(from: string, to: string): void {
  for (const name of readdirSync(from, { recursive: true }) as string[]) sync(join(from, name))
  sync(from)
  renameSync(from, to)
  sync(dirname(to))
}
