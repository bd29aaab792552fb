// Brings a database up to date: the platform once, then every migration that has not run yet.
import { readFileSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type pg from 'pg'
import { transaction } from './engine.ts'

const migrationsDir = process.env.MIGRATIONS_DIR ?? join(import.meta.dirname, '../supabase/migrations')
const seedsDir = join(import.meta.dirname, '../supabase/seeds')

/** Everything that shapes an empty database, in order: equal text, equal database. */
export const schemaText = () => [join(import.meta.dirname, 'platform.sql'), ...migrations().map(({ file }) => join(migrationsDir, file))]
  .map(file => readFileSync(file, 'utf8')).join('\n')

const seeds = () => readdirSync(seedsDir).filter(file => file.endsWith('.sql')).sort().map(file => join(seedsDir, file))

/** What `seed` puts in. Its dates are told from the day it runs on. */
export const seedText = () => seeds().map(file => readFileSync(file, 'utf8')).join('\n')

const migrations = () => readdirSync(migrationsDir)
  .map(file => /^(\d+)_(.*)\.sql$/.exec(file))
  .filter(match => match !== null)
  .map(([file, version, name]) => ({ file, version: version!, name: name! }))
  .sort((a, b) => (a.version < b.version ? -1 : 1))

/** Answers the names of the migrations that ran; `fresh` when the database was empty before. */
export async function migrate(pool: pg.Pool): Promise<{ fresh: boolean, ran: string[] }> {
  const { rows: [there] } = await pool.query(`select to_regclass('supabase_migrations.schema_migrations') is not null as platform`)
  const fresh = !there.platform
  if (fresh) await transaction(pool, client => client.query(readFileSync(join(import.meta.dirname, 'platform.sql'), 'utf8')))
  const { rows } = await pool.query<{ version: string }>('select version from supabase_migrations.schema_migrations')
  const done = new Set(rows.map(row => row.version))
  const ran: string[] = []
  for (const { file, version, name } of migrations()) {
    if (done.has(version)) continue
    await transaction(pool, async client => {
      await run(client, join(migrationsDir, file))
      await client.query('insert into supabase_migrations.schema_migrations (version, name) values ($1, $2)', [version, name])
    })
    ran.push(file)
  }
  return { fresh, ran }
}

/** Puts the demonstration distributor into a database that has just been made: all of it or nothing. */
export async function seed(pool: pg.Pool): Promise<void> {
  await transaction(pool, async client => {
    for (const file of seeds()) await run(client, file)
  })
}

async function run(client: pg.PoolClient, file: string): Promise<void> {
  const text = readFileSync(file, 'utf8')
  try {
    await client.query(text)
  } catch (error) {
    throw new Error(`${basename(file)}: ${whereIn(text, error as pg.DatabaseError)}`, { cause: error })
  }
}

function whereIn(text: string, error: pg.DatabaseError): string {
  const at = Number(error.position)
  if (!at) return [error.message, error.where].filter(Boolean).join(' · ')
  return `line ${text.slice(0, at).split('\n').length}: ${error.message}`
}
