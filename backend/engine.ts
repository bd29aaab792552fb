// The Postgres underneath: embedded in this process, or a server named by its address.
import { existsSync, mkdirSync, readdirSync, rmSync, statfsSync } from 'node:fs'
import { PGlite } from '@electric-sql/pglite'
import { btree_gist } from '@electric-sql/pglite/contrib/btree_gist'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import pg from 'pg'
import { filesOf, moveWhole } from './disk.ts'
import { limitStatements } from './limit.ts'
import { stopWith } from './settings.ts'

export interface Engine {
  pool: pg.Pool
  /** What the embedded engine holds, as a file that `openEngine` can start from. Only there when embedded. */
  dump?: () => Promise<Blob | File>
  close(): Promise<void>
}

export interface EngineOptions {
  /** Address of a Postgres server; without one the engine runs in this process. */
  url?: string | undefined
  /** Folder that the embedded engine keeps its data in; without one it lives in memory. */
  dataDir?: string | undefined
  /** A dump to start from. */
  from?: Blob | File | undefined
  /** The folder has held a database before: without one its disk is missing, and nothing is made in its place. */
  known?: boolean
}

export async function openEngine({ url, dataDir, from, known }: EngineOptions = {}): Promise<Engine> {
  if (!url) {
    if (known && dataDir && !filesIn(dataDir).length) lost(dataDir)
    return embed(dataDir, from)
  }
  // Instants are written in the session's time zone: the same everywhere, whatever the server is set to.
  const options = '-c timezone=UTC'
  // What a connection has planned it runs five times as fast: one that is idle for seconds is worth keeping.
  const kept = { keepAlive: true, idleTimeoutMillis: 10 * 60_000 }
  const pool = poolOf({ options, connectionString: url, max: 20, connectionTimeoutMillis: 10_000, ...kept })
  return { pool, close: () => pool.end() }
}

function poolOf(settings: pg.PoolConfig): pg.Pool {
  const pool = new pg.Pool(settings)
  // An idle connection that drops must not end the process; the next request opens another.
  pool.on('error', () => {})
  // By itself the pool closes a connection whose query failed, and the embedded engine has no second one.
  const query = (text: string, values?: unknown[]) => borrow(pool, client => client.query(text, values))
  pool.query = query as typeof pool.query
  return pool
}

async function embed(dataDir: string | undefined, from: Blob | File | undefined): Promise<Engine> {
  let lite = await (dataDir ? openFolder(dataDir, from) : wake({ from }))
  // One engine, one connection: the pool queues whoever comes while a transaction runs.
  const pool = poolOf(Object.assign(createPgConfig(lite), { max: 1, idleTimeoutMillis: 0 }))
  const connect = pool.connect.bind(pool) as () => Promise<pg.PoolClient>
  let waking: Promise<void> | null = null
  async function wakeAgain(folder: string): Promise<void> {
    const { bavail, bsize } = statfsSync(folder)
    if (bavail * bsize < 2 * logFile) throw new Error(`${folder} has no room left`)
    lite = await wake({ dataDir: folder })
    Object.assign(pool.options, createPgConfig(lite))
  }
  // A server would come back by itself, too.
  pool.connect = (async () => {
    if (stopped.has(lite) && dataDir)
      await (waking ??= wakeAgain(dataDir).finally(() => {
        waking = null
      }))
    return connect()
  }) as typeof pool.connect
  // A server does this by itself. Without it the log of all that was written grows until the disk is full.
  const tidying = setInterval(() => void pool.query('checkpoint').catch(() => {}), 5 * 60_000).unref()
  return {
    pool,
    dump: () => lite.dumpDataDir('none'),
    async close() {
      clearInterval(tidying)
      await pool.end()
      if (!stopped.has(lite)) await lite.close()
    },
  }
}

/** The engine writes its log in files of this size, and needs room for a whole one. */
const logFile = 16 * 2 ** 20

const filesIn = (dataDir: string) => (existsSync(dataDir) ? readdirSync(dataDir) : [])

/** Makes the database where there is none yet. A folder that holds anything may be years of work: it is never made anew. */
async function openFolder(dataDir: string, from: Blob | File | undefined): Promise<PGlite> {
  const found = filesIn(dataDir)
  if (found.length && !found.includes('PG_VERSION')) damaged(dataDir, 'PG_VERSION is missing')
  try {
    if (!found.length) await make(dataDir, from)
    return await wake({ dataDir })
  } catch (error) {
    return damaged(dataDir, (error as Error).message)
  }
}

/** Made beside its place: what was cut off half way is no database. */
async function make(dataDir: string, from: Blob | File | undefined): Promise<void> {
  const draft = `${dataDir}.new`
  rmSync(draft, { recursive: true, force: true })
  mkdirSync(draft, { recursive: true, mode: 0o700 })
  await (await wake({ dataDir: draft, from })).close()
  rmSync(dataDir, { recursive: true, force: true })
  moveWhole(draft, dataDir)
}

export const damaged = (folder: string, why: string) =>
  stopWith(
    `The database in ${folder} can't be opened: ${why}. ` +
      'Make room if its disk is full. Else put the folder back from a copy, or name another one in DATA_DIR.',
  )

const lost = (folder: string) =>
  stopWith(
    `The database in ${folder} is gone: its keys are still beside it. ` +
      'Mount its disk, or put the folder back from a copy. To begin anew, name another folder in DATA_DIR.',
  )

/** Engines that have stopped for good, mostly for want of room. */
const stopped = new WeakMap<PGlite, Error>()

async function wake({ dataDir, from }: Pick<EngineOptions, 'dataDir' | 'from'>): Promise<PGlite> {
  const lite = new PGlite({
    ...(dataDir ? { fs: filesOf(dataDir) } : {}),
    ...(from ? { loadDataDir: from } : {}),
    startParams: [...PGlite.defaultStartParams, '-c', 'fsync=on', '-c', 'wal_sync_method=fsync'],
    extensions: { btree_gist },
  })
  const release = () => lite.Module?.FS.quit()
  try {
    await lite.waitReady
  } catch (error) {
    release()
    throw error
  }
  // Here the stack is short, and running out of it ends in an endless loop: recursion has to stop before.
  await lite.exec(`set max_stack_depth = '200kB'`)
  limitStatements(lite)
  // So does whatever is sent to an engine that has stopped.
  const send = lite.execProtocolStream.bind(lite)
  lite.execProtocolStream = async (...message) => {
    const before = stopped.get(lite)
    if (before) throw before
    const answers = await send(...message)
    const error = answers.find(answer => answer.name === 'error') as unknown as pg.DatabaseError | undefined
    // Nobody but the limit of time cancels anything here.
    if (error?.code === '57014') error.message = 'canceling statement due to statement timeout'
    if (error?.severity !== 'PANIC') return answers
    stopped.set(lite, error)
    release()
    throw error
  }
  return lite
}

/** Marks an error that says nothing about the request: the database was not there for it. */
const away = (cause: Error) =>
  Object.assign(new Error(`The database can't be reached: ${cause.message}`, { cause }), { away: true })

/** Is the database away, or without room for what it should write? */
export function isOutage(error: unknown): boolean {
  const { code = '' } = error as { code?: string }
  return 'away' in (error as object) || /^(08|53[0-3]|57P)/.test(code)
}

/** Lends `work` a connection. */
export async function borrow<T>(pool: pg.Pool, work: (client: pg.PoolClient) => Promise<T>): Promise<T> {
  const client = await pool.connect().catch((error: Error) => {
    throw away(error)
  })
  let dropped: Error | undefined
  // A connection that drops also rejects the query under way; unheard, the same news would end the process.
  const heard = (error: Error) => {
    dropped = error
  }
  client.on('error', heard)
  try {
    return await work(client)
  } catch (error) {
    throw dropped ? away(dropped) : error
  } finally {
    client.off('error', heard)
    client.release(dropped)
  }
}

/** Runs `work` in one transaction; an exception takes everything back. */
export const transaction = <T>(pool: pg.Pool, work: (client: pg.PoolClient) => Promise<T>): Promise<T> =>
  borrow(pool, async client => {
    await client.query('begin')
    try {
      const result = await work(client)
      await client.query('commit')
      return result
    } catch (error) {
      await client.query('rollback').catch(() => {})
      throw error
    }
  })
