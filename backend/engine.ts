// The Postgres underneath: embedded in this process, or a server named by its address.
import { mkdirSync } from 'node:fs'
import { PGlite } from '@electric-sql/pglite'
import { btree_gist } from '@electric-sql/pglite/contrib/btree_gist'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import pg from 'pg'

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
}

export async function openEngine({ url, dataDir, from }: EngineOptions = {}): Promise<Engine> {
  if (url) {
    // Instants are written in the session's time zone: the same everywhere, whatever the server is set to.
    const pool = new pg.Pool({ options: '-c timezone=UTC', connectionString: url, max: 20 })
    // An idle connection that the server drops must not end the process; the next request opens another.
    pool.on('error', () => {})
    return { pool, close: () => pool.end() }
  }
  if (dataDir) mkdirSync(dataDir, { recursive: true, mode: 0o700 })
  const lite = await PGlite.create({
    ...(dataDir ? { dataDir } : {}),
    ...(from ? { loadDataDir: from } : {}),
    extensions: { btree_gist },
  })
  // Here the stack is short, and running out of it ends in an endless loop: recursion has to stop before.
  await lite.exec(`set max_stack_depth = '200kB'`)
  // One engine, one connection: the pool queues whoever comes while a transaction runs.
  const pool = new pg.Pool(Object.assign(createPgConfig(lite), { max: 1, idleTimeoutMillis: 0 }))
  // By itself the pool closes a connection whose query failed, and there is no second one here.
  pool.query = (async (text: string, values?: unknown[]) => {
    const client = await pool.connect()
    return client.query(text, values).finally(() => client.release())
  }) as typeof pool.query
  return {
    pool,
    dump: () => lite.dumpDataDir('none'),
    async close() {
      await pool.end()
      await lite.close()
    },
  }
}

/** Runs `work` in one transaction; an exception takes everything back. */
export async function transaction<T>(pool: pg.Pool, work: (client: pg.PoolClient) => Promise<T>): Promise<T> {
  const client = await pool.connect()
  let broken: Error | undefined
  // A connection that drops also rejects the query under way; unheard, the same news would end the process.
  const heard = (error: Error) => { broken = error }
  client.on('error', heard)
  try {
    await client.query('begin')
    const result = await work(client)
    await client.query('commit')
    return result
  } catch (error) {
    await client.query('rollback').catch((e: Error) => { broken = e })
    throw error
  } finally {
    client.off('error', heard)
    client.release(broken)
  }
}
