// Makes `statement_timeout` hold on the embedded engine. It runs in this thread, where no timer fires before a statement has ended: another
// thread looks at the clock, and asks the engine to stop by the debugger's way in, the only one that is open meanwhile.
import { Worker } from 'node:worker_threads'
import type { PGlite } from '@electric-sql/pglite'

/** What the engine's program shows of itself: places in its memory, and how to read a setting. */
interface Inside {
  _QueryCancelPending: number
  _InterruptPending: number
  _GetConfigOption(name: number, missing: 1, restricted: 0): number
}

/** When the statement under way has to end; 0 while none has a limit. */
const due = new BigInt64Array(new SharedArrayBuffer(8))
let stop = () => {}

const watcher = `
  const { Session } = require('node:inspector')
  const { workerData: due } = require('node:worker_threads')
  setInterval(() => {
    const end = Atomics.load(due, 0)
    if (!end || process.hrtime.bigint() < end) return
    const session = new Session()
    session.connectToMainThread()
    session.post('Runtime.evaluate', { expression: 'stopStatement()' }, () => session.disconnect())
  }, 250)`

let watching: Worker | null = null

const isOver = () => {
  const end = Atomics.load(due, 0)
  return end > 0n && process.hrtime.bigint() >= end
}

function watch(): Worker {
  // The next statement may have begun by the time that this is heard.
  Object.assign(globalThis, {
    stopStatement: () => {
      if (isOver()) stop()
    },
  })
  const worker = new Worker(watcher, { eval: true, workerData: due, execArgv: [] })
  // A Node without a debugger goes on without a limit.
  worker.on('error', error => console.warn(`Long statements are not ended: ${error.message}`))
  worker.unref()
  return worker
}

export function limitStatements(lite: PGlite): void {
  const inside = lite.Module as typeof lite.Module & Inside
  const limit = () => {
    const stack = inside.stackSave()
    const setting = inside._GetConfigOption(inside.stringToUTF8OnStack('statement_timeout'), 1, 0)
    inside.stackRestore(stack)
    return Number(inside.UTF8ToString(setting))
  }
  const set = (flag: number, value: number) => {
    new Int32Array(inside.wasmMemory.buffer)[flag / 4] = value
  }
  // As a server's handler of the signal does it.
  const end = () => {
    set(inside._QueryCancelPending, 1)
    set(inside._InterruptPending, 1)
  }
  const run = lite.execProtocolRawSync.bind(lite)
  lite.execProtocolRawSync = message => {
    const time = limit()
    if (!time) return run(message)
    watching ??= watch()
    stop = end
    Atomics.store(due, 0, process.hrtime.bigint() + BigInt(time) * 1_000_000n)
    try {
      return run(message)
    } finally {
      Atomics.store(due, 0, 0n)
      // One that ended by itself in that moment leaves the request to the next.
      set(inside._QueryCancelPending, 0)
    }
  }
}
