// Runs the embedded Postgres on a thread of its own, and looks after the folder that its data is in.
import { on, once } from 'node:events'
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statfsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import { dirname, join } from 'node:path'
import { Duplex } from 'node:stream'
import { Worker } from 'node:worker_threads'
import type pg from 'pg'
import { moveWhole } from './disk.ts'
import { stopWith } from './settings.ts'

/** What the embedded Postgres's thread is told as it starts. */
export interface ThreadOptions {
  /** Folder that the data is kept in; without one it lives in memory. */
  dataDir?: string | undefined
  /** A file with a dump to start from; for an engine in memory. */
  from?: string | undefined
  /** Postgres itself, compiled once for all threads. */
  program: WebAssembly.Module
  /** When the running statement has to end, by `process.hrtime`; 0 while it has no limit. */
  deadline: BigInt64Array
}

/** The embedded engine, once it runs. */
interface Embedded {
  /** What the database driver needs to connect to the engine. */
  poolConfig: pg.PoolConfig
  /** Answers all that the engine holds, as a file from which another engine can start. */
  dump: () => Promise<Blob>
  cancelStatement: () => void
  close: () => Promise<void>
}

/** The size of each file of the engine's write-ahead log. The engine has room to go on if two more of them fit. */
const logFileBytes = 16 * 2 ** 20

/** Whether the disk has enough room for the engine to go on. */
function hasRoom(dataDir: string): boolean {
  const { bavail, bsize } = statfsSync(dataDir)
  return bavail * bsize >= 2 * logFileBytes
}

const filesIn = (dataDir: string) => (existsSync(dataDir) ? readdirSync(dataDir) : [])

/**
 * Opens the embedded Postgres. `hadDatabase`: the folder has held a database before. If it is empty now, its disk is probably missing, so no new
 * database is made.
 */
export async function openEmbedded(dataDir?: string, from?: string, hadDatabase = false): Promise<Embedded> {
  if (hadDatabase && dataDir && !filesIn(dataDir).length) stopForMissing(dataDir)
  /** When the running statement has to end (`ThreadOptions`). The thread writes it, and `cancelOverdue` reads it. */
  const deadline = new BigInt64Array(new SharedArrayBuffer(8))
  /** The engine's thread; null when it has stopped. */
  let thread: Worker | null = null
  async function startThread(): Promise<Worker> {
    thread = await startEngine({ dataDir, from, deadline })
    thread.once('exit', () => {
      thread = null
    })
    return thread
  }
  /** Starts the engine again after it has stopped, as a server would do by itself. */
  async function restartThread(): Promise<Worker> {
    if (!dataDir) throw new Error('the engine has stopped')
    if (!hasRoom(dataDir)) throw new Error(`${dataDir} has no room left`)
    return startThread()
  }
  await (dataDir ? openFolder(dataDir, startThread) : startThread())
  const overdueTimer = setInterval(() => void cancelOverdue(deadline).catch(() => {}), 250).unref()
  return {
    poolConfig: {
      stream: () => streamTo(async () => thread ?? restartThread()),
      user: 'postgres',
      database: 'postgres',
      ssl: false,
      // The engine has one connection. While a transaction runs, the pool queues everything else.
      max: 1,
      idleTimeoutMillis: 0,
      allowExitOnIdle: true,
    },
    async dump() {
      thread!.ref()
      thread!.postMessage('dump')
      for await (const [answer] of on(thread!, 'message')) if (answer instanceof Blob) return answer
      throw new Error('the engine has stopped')
    },
    cancelStatement: () => void Atomics.store(deadline, 0, 1n),
    async close() {
      clearInterval(overdueTimer)
      if (thread) await endThread(thread)
    },
  }
}

/** Postgres itself, compiled at the first start of an engine. */
let program: Promise<WebAssembly.Module> | null = null

async function startEngine(options: Omit<ThreadOptions, 'program'>): Promise<Worker> {
  program ??= readFile(createRequire(import.meta.url).resolve('@electric-sql/pglite/pglite.wasm')).then(file =>
    WebAssembly.compile(file),
  )
  const workerData: ThreadOptions = { ...options, program: await program }
  const thread = new Worker(new URL('./thread.js', import.meta.url), { workerData, name: 'engine' })
  /** Why the thread has ended, if it does so before it is ready. */
  let exitError = new Error('the engine ended as it started')
  thread.on('error', (error: Error) => {
    exitError = error
  })
  await new Promise<void>((ready, failed) => {
    thread.once('message', () => ready()).once('exit', () => failed(exitError))
  })
  // The thread keeps the process running only while somebody waits for it.
  thread.unref()
  return thread
}

async function endThread(thread: Worker): Promise<void> {
  thread.ref()
  thread.postMessage('close')
  await once(thread, 'exit')
}

/** A stream that the database driver takes for its connection to a server. */
function streamTo(startThread: () => Promise<Worker>): Duplex {
  let thread: Worker
  const send = (pieces: Uint8Array[]) => thread.postMessage(Buffer.concat(pieces))
  const connection = new Duplex({
    read() {},
    write(piece: Uint8Array, _, done) {
      send([piece])
      done()
    },
    writev(pieces, done) {
      send(pieces.map(({ chunk }) => chunk as Uint8Array))
      done()
    },
    final(done) {
      connection.push(null)
      done()
    },
  })
  async function connect(): Promise<void> {
    thread = await startThread()
    const onAnswer = (answer: unknown) => {
      if (answer instanceof Uint8Array) connection.push(answer)
    }
    /** Why the thread has stopped. */
    let why: Error | undefined
    thread.on('message', onAnswer)
    thread.once('error', (error: Error) => {
      why = error
    })
    thread.once('exit', () => connection.destroy(why))
    connection.once('close', () => thread.off('message', onAnswer))
    thread.ref()
    connection.emit('connect')
  }
  /** Stands for methods of a socket that mean nothing here. */
  const nothing = () => {}
  return Object.assign(connection, {
    connect: () => void connect().catch((error: Error) => connection.destroy(error)),
    setNoDelay: nothing,
    setKeepAlive: nothing,
    ref: () => thread.ref(),
    unref: () => thread.unref(),
  })
}

/**
 * Ends a statement that has run past `statement_timeout`. The statement keeps the engine's thread busy, and only the debugger can reach a busy
 * thread.
 */
async function cancelOverdue(deadline: BigInt64Array): Promise<void> {
  /** When the running statement has to end; 0 while it has no limit. */
  const end = Atomics.load(deadline, 0)
  if (!end || process.hrtime.bigint() < end) return
  // In a Node without a debugger this import fails, and statements have no time limit.
  const { Session } = await import('node:inspector')
  /** A connection to the debugger. */
  const session = new Session()
  session.connect()
  session.on('NodeWorker.attachedToWorker', ({ params: { sessionId } }) => {
    const params = { expression: `globalThis.endStatement?.(${end}n)` }
    const message = JSON.stringify({ id: 1, method: 'Runtime.evaluate', params })
    session.post('NodeWorker.sendMessageToWorker', { sessionId, message })
  })
  session.post('NodeWorker.enable', { waitForDebuggerOnStart: false })
  setTimeout(() => session.disconnect(), 1000).unref()
}

/** Opens the database, and makes one if the folder is empty. A folder with anything in it may be years of work, and is never overwritten. */
async function openFolder(dataDir: string, startThread: () => Promise<Worker>): Promise<void> {
  /** The names of the files in the folder. */
  const found = filesIn(dataDir)
  if (found.length && !found.includes('PG_VERSION')) stopForDamaged(dataDir, 'PG_VERSION is missing')
  try {
    if (!found.length) await makeDatabase(dataDir)
    await startThread()
  } catch (error) {
    // On a full disk the engine's own message is only a number, so it isn't shown.
    stopForDamaged(dataDir, hasRoom(dirname(dataDir)) ? (error as Error).message : 'there is no room left')
  }
}

/** Makes a new database for `dataDir`: first in a folder beside it, which takes its place once the database is complete. */
async function makeDatabase(dataDir: string): Promise<void> {
  /** The folder in which the new database is made. */
  const draft = `${dataDir}.new`
  rmSync(draft, { recursive: true, force: true })
  mkdirSync(draft, { recursive: true, mode: 0o700 })
  await endThread(await startEngine({ dataDir: draft, deadline: new BigInt64Array(1) }))
  rmSync(dataDir, { recursive: true, force: true })
  moveWhole(draft, dataDir)
}

export const stopForDamaged = (folder: string, why: string) =>
  stopWith(
    `The database in ${folder} can't be opened: ${why}. ` +
      'Make room if its disk is full. Else move the folder aside and put a copy in its place, or name another one in DATA_DIR.',
  )

/** Where `npm run move` leaves the old data folder, and the file in there that names the server. */
export const movedFolderOf = (folder: string): string => `${folder}-moved`
export const movedToFile = 'moved-to'

/** Ends the start because the folder has lost its database, and says where that may be. */
function stopForMissing(folder: string): never {
  /** The file that names the server to which the data was moved. */
  const note = join(movedFolderOf(folder), movedToFile)
  // If this folder's database was moved to a server, nobody is told to restore the folder from a copy. Otherwise there would be two databases, each
  // with other work in it.
  if (existsSync(movedFolderOf(folder)))
    stopWith(
      `The books of ${folder} were moved to a Postgres server${existsSync(note) ? `: ${readFileSync(note, 'utf8')}` : ''}. ` +
        'Start with the DATABASE_URL that they were moved to.',
    )
  return stopWith(
    `There is no database in ${folder}. If the books are on a Postgres server, start with its DATABASE_URL. ` +
      'Else mount their disk, or put the folder back from a copy. To begin anew, name another folder in DATA_DIR.',
  )
}
