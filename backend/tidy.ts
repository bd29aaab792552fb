// Upkeep that a server does by itself, and the embedded engine doesn't: fresh statistics, room in place of dead rows, and a shorter log of what was
// written. There is one connection, so this is done piece by piece while nobody asks, and broken off for anybody who does.
import type pg from 'pg'

/** How long no request may have come before the upkeep begins, in milliseconds. */
const quietTime = 1000
/** How long the database's write-ahead log may get before a checkpoint shortens it, in bytes: while nobody asks, and while requests keep coming. */
const [shortLog, longLog] = [16 * 2 ** 20, 128 * 2 ** 20]
/** How often the length of the database's write-ahead log is checked while requests keep coming, in milliseconds. */
const logCheckEvery = 10_000

/** SQL for the table that has grown most since its last vacuum. It has to have grown by a fifth, and by half a megabyte. */
const mostGrown = `
  select id::regclass::text as name
  from (select oid as id, pg_relation_size(oid) as size, relpages * 8192::bigint as before from pg_class where relkind = 'r') t
  where size - before > greatest(before / 5, 500000)
  order by size - before desc limit 1`

/** Asks whether the database's write-ahead log is longer than so many bytes (`$1`). */
const isLogLongSql = 'select pg_current_wal_lsn() - redo_lsn > $1 as much from pg_control_checkpoint()'

/** Starts the upkeep of the embedded database, and returns a function that stops it. `cancelStatement` cancels the running statement. */
export function startUpkeep(pool: pg.Pool, cancelStatement: () => void): () => void {
  /** What runs now: the vacuum of a table, or the shortening of the log. Only the vacuum may be canceled for a request. */
  let runningWork: 'table' | 'log' | null = null
  /** Whether there is nothing to do until the next request has come. */
  let isTidy = true
  /** When a request last had the connection. */
  let askedAt = 0
  let logCheckedAt = Date.now()

  /** Shortens the database's write-ahead log if it is longer than `maxBytes`. Answers whether it was. */
  async function cutLog(maxBytes: number): Promise<boolean> {
    logCheckedAt = Date.now()
    const { rows } = await pool.query<{ much: boolean }>(isLogLongSql, [maxBytes])
    if (rows[0]!.much) await pool.query('checkpoint')
    return rows[0]!.much
  }

  /** Vacuums one table, or else shortens the log. Answers whether there was anything to do. */
  async function tidyPiece(): Promise<boolean> {
    const { rows } = await pool.query<{ name: string }>(mostGrown)
    if (!rows[0]) return cutLog(shortLog)
    // If a request has come in meanwhile, its statement runs next. With the vacuum noted in `runningWork`, `tidyIfQuiet` would cancel that statement.
    if (!pool.idleCount || pool.waitingCount) return true
    runningWork = 'table'
    await pool.query(`vacuum analyze ${rows[0].name}`)
    return true
  }

  async function tidyIfQuiet(): Promise<void> {
    if (runningWork === 'table' && pool.waitingCount) return cancelStatement()
    if (runningWork) return
    const isQuiet = pool.idleCount > 0 && Date.now() - askedAt > quietTime
    if (isQuiet ? isTidy : Date.now() - logCheckedAt < logCheckEvery) return
    runningWork = 'log'
    // If a piece of the upkeep is broken off for somebody's request, it fails here. It is begun again in the next quiet moment.
    const isMoreLeft = await (isQuiet ? tidyPiece() : cutLog(longLog)).catch(() => false)
    runningWork = null
    if (isQuiet) isTidy = !isMoreLeft
  }

  pool.on('release', () => {
    if (runningWork) return
    askedAt = Date.now()
    isTidy = false
  })
  const timer = setInterval(() => void tidyIfQuiet(), 100).unref()
  return () => clearInterval(timer)
}
