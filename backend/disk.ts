// What the embedded engine calls written is on the disk, and not only on its way there: else it goes with the power.
import { closeSync, fsyncSync, openSync, readdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { NodeFS } from '@electric-sql/pglite/nodefs'

/** What the engine's program shows of its way to the files of this machine. */
interface FileLayer {
  stream_ops: { fsync?: (file: { nfd: number; node: { mode: number } }) => void }
  /** Tells the engine of a failure in its own terms. */
  tryFSOperation: (work: () => void) => void
}

/** Folders can't be waited for everywhere. */
const waitsForFolders = process.platform !== 'win32'

/** The files of a folder, for the engine. By itself it does nothing where it should wait for the disk. */
export function filesOf(folder: string): NodeFS {
  const files = new NodeFS(folder)
  const init = files.init.bind(files)
  files.init = async (...given) => {
    const made = await init(...given)
    made.emscriptenOpts.preRun!.push(({ FS, NODEFS }) => {
      const layer = NODEFS as unknown as FileLayer
      layer.stream_ops.fsync = ({ nfd, node }) => {
        if (waitsForFolders || !FS.isDir(node.mode)) layer.tryFSOperation(() => fsyncSync(nfd))
      }
    })
    return made
  }
  return files
}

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
