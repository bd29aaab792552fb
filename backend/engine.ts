// Opens the Postgres database, embedded in this process or on a server, and lends its connections.
import type { EventEmitter } from 'node:events'
import { Socket } from 'node:net'
import pg from 'pg'
import { openEmbedded } from './embedded.ts'
import { stopWith } from './settings.ts'
import { startUpkeep } from './tidy.ts'

/** An open database: the embedded engine, or the connections to a server. */
export interface Engine {
  pool: pg.Pool
  /** What the embedded engine holds, as a file that `openEngine` can start from. Only there when embedded. */
  dump?: () => Promise<Blob>
  close(): Promise<void>
}

interface EngineOptions {
  /** Address of a Postgres server; without one the engine runs in this process. */
  url?: string | undefined
  /** Folder that the embedded engine keeps its data in; without one it lives in memory. */
  dataDir?: string | undefined
  /** A file with a dump to start from, for an engine in memory. */
  from?: string | undefined
  /** Whether the folder has held a database before. If it is empty now, its disk is probably missing, so no new database is made. */
  hadDatabase?: boolean
}

export async function openEngine({ url, dataDir, from, hadDatabase }: EngineOptions = {}): Promise<Engine> {
  if (!url) {
    const { poolConfig, dump, cancelStatement, close } = await openEmbedded(dataDir, from, hadDatabase)
    const pool = poolOf(poolConfig)
    pool.on('connect', sayTimeout)
    const stopTidying = startUpkeep(pool, cancelStatement)
    return {
      pool,
      dump,
      async close() {
        stopTidying()
        await pool.end()
        await close()
      },
    }
  }
  // The session's time zone is UTC, because Postgres writes times in it. JIT is switched off here, because a database that was restored from a dump
  // has lost its own setting for it.
  const options = '-c timezone=UTC -c jit=off'
  // Idle connections are kept for a while: each remembers how it has planned its statements, and runs those five times as fast.
  const keptAlive = { keepAlive: true, keepAliveInitialDelayMillis: 5000, idleTimeoutMillis: 10 * 60_000 }
  /** All open connections of this pool, also those that are lent. */
  const sockets = new Set<Socket>()
  const stream = () => {
    const socket = new Socket().once('close', () => sockets.delete(socket))
    sockets.add(socket)
    return socket
  }
  const pool = poolOf({
    options,
    connectionString: url,
    max: 20,
    connectionTimeoutMillis: 10_000,
    stream,
    ...keptAlive,
  })
  openSockets.set(pool, sockets)
  return {
    pool,
    async close() {
      // A dead connection never confirms its end, so it is cut off after a while.
      const cutOffTimer = setTimeout(() => sockets.forEach(socket => socket.destroy()), 2000)
      await pool.end()
      clearTimeout(cutOffTimer)
    },
  }
}

/** Connects to the server in DATABASE_URL. If that fails, the start ends with a sentence that says why. */
export async function openServer(url: string): Promise<Engine> {
  const engine = await openEngine({ url })
  await engine.pool
    .query('select')
    .catch(({ cause, message }: Error) =>
      stopWith(
        `The Postgres server in DATABASE_URL can't be used: ${(cause as Error | undefined)?.message || message}. ` +
          'It takes an address like postgres://fieldhand:password@db.example.com/books.',
      ),
    )
  return engine
}

/** After so many milliseconds of silence, a connection counts as dead. Postgres ends a request's statement before that (`statement_timeout`). */
export const longestSilence = 12_000

/** The open connections to a server, by their pool. */
const openSockets = new WeakMap<pg.Pool, Set<Socket>>()

/**
 * Closes every connection on which nothing arrives for `time` milliseconds. A machine that vanishes doesn't say so, and the system would wait for it
 * for a quarter of an hour. Returns a function that stops the watch.
 */
function closeSilent(pool: pg.Pool, time: number): () => void {
  /** Each connection, with the number of bytes that had arrived on it when the watch began. */
  const bytesBefore = [...(openSockets.get(pool) ?? [])].map(socket => [socket, socket.bytesRead] as const)
  const timer = setTimeout(() => {
    for (const [socket, bytes] of bytesBefore)
      if (socket.bytesRead === bytes) socket.destroy(new Error('it has fallen silent'))
  }, time)
  return () => clearTimeout(timer)
}

/** Corrects a message of the embedded engine: it says that the user has canceled a statement, when the time limit has ended it. */
function sayTimeout(client: pg.PoolClient): void {
  const { connection } = client as unknown as { connection: EventEmitter }
  connection.prependListener('errorMessage', (error: pg.DatabaseError) => {
    if (error.code === '57014') error.message = 'canceling statement due to statement timeout'
  })
}

function poolOf(settings: pg.PoolConfig): pg.Pool {
  const pool = new pg.Pool(settings)
  // An idle connection that drops must not end the process; the next request opens another.
  pool.on('error', () => {})
  // Queries go through `borrow`, which keeps the connection if a query fails. By itself the pool would close it, and the embedded engine has no
  // second one.
  const query = (text: string, values?: unknown[]) => borrow(pool, client => client.query(text, values))
  pool.query = query as typeof pool.query
  return pool
}

/** Marks an error as an outage for `isOutage`: it says nothing about the request, because the database could not be reached. */
const asUnreachable = (cause: Error) =>
  Object.assign(new Error(`The database can't be reached: ${cause.message}`, { cause }), { away: true })

/** Whether an error means that the database can't be reached, or has no room left. */
export function isOutage(error: unknown): boolean {
  const { code = '' } = error as { code?: string }
  return 'away' in (error as object) || /^(08|53[0-3]|57P)/.test(code)
}

/** Lends `work` a connection. If nothing arrives on the connection for `maxSilence` milliseconds, it is taken for dead and closed. */
export async function borrow<T>(
  pool: pg.Pool,
  work: (client: pg.PoolClient) => Promise<T>,
  maxSilence?: number,
): Promise<T> {
  const client = await pool.connect().catch((error: Error) => {
    throw asUnreachable(error)
  })
  /** Why the connection has dropped; undefined while it holds. */
  let dropped: Error | undefined
  // A connection that drops sends the event `error`, which would end the process without a listener. The first error says why it has dropped.
  const noteDrop = (error: Error) => {
    dropped ??= error
  }
  client.on('error', noteDrop)
  const stopWatching = maxSilence && closeSilent(pool, maxSilence)
  try {
    return await work(client)
  } catch (error) {
    throw dropped ? asUnreachable(dropped) : error
  } finally {
    if (stopWatching) stopWatching()
    client.off('error', noteDrop)
    client.release(dropped)
  }
}

/** Runs `work` in one transaction; an exception takes everything back. */
export const transaction = <T>(
  pool: pg.Pool,
  work: (client: pg.PoolClient) => Promise<T>,
  maxSilence?: number,
): Promise<T> =>
  borrow(
    pool,
    async client => {
      await client.query('begin')
      try {
        const result = await work(client)
        await client.query('commit')
        return result
      } catch (error) {
        await client.query('rollback').catch(() => {})
        throw error
      }
    },
    maxSilence,
  )
