// Makes sure that files are on the disk, and not only on their way there. Otherwise a power cut could lose what counts as written.
import { closeSync, fsyncSync, openSync, readdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** Whether a program can wait until a folder has reached the disk. On Windows it can't. */
const canFlushFolders = process.platform !== 'win32'

function flushToDisk(path: string): void {
  const isFolder = statSync(path).isDirectory()
  if (isFolder && !canFlushFolders) return
  const file = openSync(path, isFolder ? 'r' : 'r+')
  fsyncSync(file)
  closeSync(file)
}

/** Renames a folder after all that is in it has reached the disk. */
export function moveWhole(from: string, to: string): void {
  for (const name of readdirSync(from, { recursive: true }) as string[]) flushToDisk(join(from, name))
  flushToDisk(from)
  renameSync(from, to)
  flushToDisk(dirname(to))
}
