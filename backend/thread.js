// The embedded Postgres itself. It has a thread of its own, because a statement keeps its thread busy until it ends. This is plain
// JavaScript: a new thread starts without the loader that our other files are read with.
import { fsyncSync, openAsBlob } from 'node:fs'
import { parentPort, workerData } from 'node:worker_threads'
import { PGlite } from '@electric-sql/pglite'
import { btree_gist } from '@electric-sql/pglite/contrib/btree_gist'
import { NodeFS } from '@electric-sql/pglite/nodefs'

// `from`: a dump to start from. `program`: Postgres itself, compiled. `deadline`: when the running statement has to end.
/** @type {import('./embedded.ts').ThreadOptions} */
const { dataDir, from, program, deadline } = workerData
const mainThread = /** @type {import('node:worker_threads').MessagePort} */ (parentPort)

const storageOptions = dataDir
  ? // When the log is cut, this much of its files is kept to be used again.
    { fs: filesOf(dataDir), settings: ['fsync=on', 'wal_sync_method=fsync', 'max_wal_size=128MB'] }
  : // In memory the log is small, because a dump holds all of it.
    { initDbStartParams: ['--wal-segsize=1'], settings: ['wal_recycle=off'] }
const lite = new PGlite({
  ...storageOptions,
  ...(from ? { loadDataDir: await openAsBlob(from) } : {}),
  startParams: [...PGlite.defaultStartParams, ...storageOptions.settings.flatMap(setting => ['-c', setting])],
  pgliteWasmModule: program,
  extensions: { btree_gist },
})
await lite.waitReady
// Here the stack is short, and running out of it ends in an endless loop: recursion has to stop before.
await lite.exec(`set max_stack_depth = '200kB'`)

/**
 * What the engine's program shows of itself: places in its memory, and how to read a setting.
 * @typedef {object} Inside
 * @property {number} _QueryCancelPending
 * @property {number} _InterruptPending
 * @property {(name: number, missing: 1, restricted: 0) => number} _GetConfigOption
 */
const engineModule = /** @type {typeof lite.Module & Inside} */ (lite.Module)
/** Whether the engine has stopped for good. */
let stopped = false
Object.assign(engineModule, { onAbort: () => (stopped = true) })

mainThread.on('message', async message => {
  if (message === 'dump') return mainThread.postMessage(await lite.dumpDataDir('none'))
  if (message === 'close') return lite.close().then(() => process.exit())
  const answers = [...messagesIn(message)].map(run)
  mainThread.postMessage(Buffer.concat(answers))
})
mainThread.postMessage('ready')

/**
 * Splits what was sent in one go into its messages, because each may change the time limit for the next one.
 * @param {Uint8Array} sent
 */
function* messagesIn(sent) {
  const { buffer, byteOffset, length } = sent
  const view = new DataView(buffer, byteOffset, length)
  // The first message of a connection has no letter before its length.
  for (let at = 0, end; at < length; at = end) {
    end = sent[at] ? at + 1 + view.getInt32(at + 1) : at + view.getInt32(at)
    yield sent.subarray(at, end)
  }
}

/**
 * Hands one message of the database driver to the engine, and answers what the engine replies.
 * @param {Uint8Array} message
 */
function run(message) {
  const allowedTime = timeLimit()
  Atomics.store(deadline, 0, allowedTime && process.hrtime.bigint() + allowedTime * 1_000_000n)
  // The statement before may have ended by itself just as it was canceled. That must not cancel this one.
  setFlag(engineModule._QueryCancelPending, 0)
  /** @type {Uint8Array[]} */
  const pieces = []
  // The statement has ended when this returns. All other ways to run one also parse the answer, and keep it in memory for good.
  void lite.execProtocolRawStream(message, { syncToFs: false, onRawData: piece => pieces.push(piece.slice()) })
  Atomics.store(deadline, 0, 0n)
  const answer = Buffer.concat(pieces)
  if (!stopped) return answer
  // Whatever is sent to an engine that has stopped for good, mostly for want of room, ends in an endless loop.
  throw new Error(/\0M([^\0]+)/.exec(answer.toString())?.[1] ?? 'the engine stopped')
}

/** How long a statement may take, in milliseconds; 0 if there is no limit. */
function timeLimit() {
  const stack = engineModule.stackSave()
  const setting = engineModule._GetConfigOption(engineModule.stringToUTF8OnStack('statement_timeout'), 1, 0)
  engineModule.stackRestore(stack)
  return BigInt(engineModule.UTF8ToString(setting))
}

/** @param {number} flag @param {number} value */
function setFlag(flag, value) {
  new Int32Array(engineModule.wasmMemory.buffer)[flag / 4] = value
}

Object.assign(globalThis, {
  /**
   * Cancels a statement as a server does when it gets the signal. `end` tells which one: the next may have begun by now.
   * @param {bigint} end
   */
  endStatement(end) {
    if (Atomics.load(deadline, 0) !== end) return
    setFlag(engineModule._QueryCancelPending, 1)
    setFlag(engineModule._InterruptPending, 1)
  },
})

/**
 * What the engine's program shows of its way to the files of this machine. `nfd`: the number under which the system has opened a file.
 * `mode`: tells a folder from a file.
 * `tryFSOperation` tells the program of a failure in its own terms.
 * @typedef {object} FileLayer
 * @property {{ fsync?: (file: { nfd: number, node: { mode: number } }) => void }} stream_ops
 * @property {(work: () => void) => void} tryFSOperation
 */

/**
 * The files of a folder, for the engine. By itself it doesn't wait for the disk, even where it should.
 * @param {string} folder
 */
function filesOf(folder) {
  const files = new NodeFS(folder)
  /** The library's own `init`, which the function below calls. */
  const init = files.init.bind(files)
  files.init = async (...given) => {
    const made = await init(...given)
    made.emscriptenOpts.preRun?.push(({ FS, NODEFS }) => {
      const layer = /** @type {FileLayer} */ (/** @type {unknown} */ (NODEFS))
      layer.stream_ops.fsync = ({ nfd, node }) => {
        // Windows can't wait for a folder to be written.
        if (process.platform !== 'win32' || !FS.isDir(node.mode)) layer.tryFSOperation(() => fsyncSync(nfd))
      }
    })
    return made
  }
  return files
}
