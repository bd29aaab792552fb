// Brings a database up to date: the platform once, then every migration that has not run yet.
import { readFileSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type pg from 'pg'
import { transaction } from './engine.ts'

const migrationsDir = process.env.MIGRATIONS_DIR ?? join(import.meta.dirname, '../supabase/migrations')

/** Everything that shapes an empty database, in order: equal text, equal database. */
export const schemaText = () => [join(import.meta.dirname, 'platform.sql'), ...migrations().map(({ file }) => join(migrationsDir, file))]
  .map(file => readFileSync(file, 'utf8')).join('\n')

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
      try {
        await client.query(readFileSync(join(migrationsDir, file), 'utf8'))
      } catch (error) {
        throw new Error(`${file}: ${whereIn(file, error as pg.DatabaseError)}`, { cause: error })
      }
      await client.query('insert into supabase_migrations.schema_migrations (version, name) values ($1, $2)', [version, name])
    })
    ran.push(file)
  }
  return { fresh, ran }
}

function whereIn(file: string, error: pg.DatabaseError): string {
  const at = Number(error.position)
  if (!at) return [error.message, error.where].filter(Boolean).join(' · ')
  const before = readFileSync(join(migrationsDir, file), 'utf8').slice(0, at)
  return `line ${before.split('\n').length}: ${error.message}`
}
