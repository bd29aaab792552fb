// A worker runs one test file after another and keeps its database between them: opening one takes longer than most tests.
import type { Engine } from '../../backend/engine.ts'

const spare: { engine: Engine; since: string }[] = []

const ask = async <Row>({ pool }: Engine, text: string): Promise<Row[]> => (await pool.query(text)).rows

/**
 * Whether a test file has changed the database's structure, and not only its rows. Nothing in the catalogue may be newer than the transaction
 * `since`.
 */
async function isAltered(engine: Engine, since: string): Promise<boolean> {
  const catalogue = ['pg_attribute', 'pg_constraint', 'pg_policy', 'pg_proc', 'pg_trigger']
  const newer = catalogue.map(table => `exists (select from ${table} where xmin::text::bigint > ${since})`)
  const [found] = await ask<{ altered: boolean }>(engine, `select ${newer.join(' or ')} as altered`)
  return found!.altered
}

async function empty(engine: Engine): Promise<void> {
  const written = await ask<{ name: string }>(
    engine,
    `select oid::regclass::text as name from pg_class
    where relkind = 'r' and relnamespace not in ('pg_catalog'::regnamespace, 'information_schema'::regnamespace, 'supabase_migrations'::regnamespace)
      and pg_relation_size(oid) > 0 and oid <> 'private.secret'::regclass`,
  )
  if (written.length)
    await engine.pool.query(`truncate ${written.map(({ name }) => name).join(', ')} restart identity cascade`)
  // The embedded engine tidies its log only when it is asked to.
  await engine.pool.query('checkpoint')
}

/** An empty database that nobody else uses until it is closed: one that is spare, or the one that `open` makes. */
export async function emptyEngine(open: () => Promise<Engine>): Promise<Engine> {
  const found = spare.pop()
  if (found && (await isAltered(found.engine, found.since))) {
    await found.engine.close()
    return emptyEngine(open)
  }
  if (found) await empty(found.engine)
  const engine = found?.engine ?? (await open())
  const since = found?.since ?? (await ask<{ id: string }>(engine, 'select txid_current() as id'))[0]!.id
  return {
    ...engine,
    async close() {
      const { idleCount, totalCount } = engine.pool
      // What a test has left running would write into the next one's rows.
      if (idleCount < totalCount) await engine.close()
      else spare.push({ engine, since })
    },
  }
}
