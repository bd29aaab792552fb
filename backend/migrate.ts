// Brings a database up to date: the platform once, then every migration that has not run yet.
import { createHash } from 'node:crypto'
import { readFileSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type pg from 'pg'
import { transaction } from './engine.ts'
import { stopWith } from './settings.ts'

const migrationsDir = process.env.MIGRATIONS_DIR ?? join(import.meta.dirname, '../supabase/migrations')
const seedsDir = join(import.meta.dirname, '../supabase/seeds')

/** Everything that shapes an empty database, in order: equal text, equal database. */
export const schemaText = () =>
  migrations()
    .map(({ text }) => text)
    .join('\n')

const sqlIn = (dir: string) =>
  readdirSync(dir)
    .filter(file => file.endsWith('.sql'))
    .sort()
    .map(file => join(dir, file))

const seeds = () => sqlIn(seedsDir)

/** What `seed` puts in. Its dates are told from the day it runs on. */
export const seedText = () =>
  seeds()
    .map(file => readFileSync(file, 'utf8'))
    .join('\n')

/** What the hosted service brings by itself comes first, as version 0. */
const migrations = () =>
  [join(import.meta.dirname, 'platform.sql'), ...sqlIn(migrationsDir)].map(file => {
    const [, version = '0', name] = /^(?:(\d+)_)?(.*)\.sql$/.exec(basename(file))!
    return { file, version, name, text: readFileSync(file, 'utf8') }
  })

/** Stands for what a migration does: comments and line breaks do nothing. */
const markOf = (text: string) =>
  createHash('md5').update(text.replace(/--.*/g, '').replace(/\s+/g, ' ').trim()).digest('hex')

/** Answers the names of the migrations that ran; `fresh` when the database was empty before. */
export async function migrate(pool: pg.Pool): Promise<{ fresh: boolean; ran: string[] }> {
  const {
    rows: [there],
  } = await pool.query(`select to_regclass('supabase_migrations.schema_migrations') is not null as platform`)
  const fresh = !there.platform
  // Read as JSON, because the first databases have no marks.
  const { rows } = fresh
    ? { rows: [] }
    : await pool.query<{ row: { version: string; mark?: string } }>(
        'select to_jsonb(m) as row from supabase_migrations.schema_migrations m',
      )
  const done = new Map(rows.map(({ row }) => [row.version, row.mark]))
  const known = migrations()
  const marks = new Map(known.map(({ version, text }) => [version, markOf(text)]))
  if ([...done].some(([version, mark]) => !mark || marks.get(version) !== mark)) {
    stopWith(
      'This database was made by another version of Fieldhand, and there is no way from it to this one. ' +
        'Go on with that version, or begin anew: name another folder in DATA_DIR, or another database in DATABASE_URL.',
    )
  }
  const ran: string[] = []
  for (const { file, version, name } of known) {
    if (done.has(version)) continue
    await transaction(pool, async client => {
      await run(client, file)
      await client.query(
        'insert into supabase_migrations.schema_migrations (version, name, mark) values ($1, $2, $3)',
        [version, name, marks.get(version)],
      )
    })
    ran.push(basename(file))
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
