// Brings a database up to date. It runs `platform.sql`, which makes what the hosted service brings by itself, and then the migrations, each of them
// once.
import { createHash } from 'node:crypto'
import { readFileSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import type pg from 'pg'
import { isOutage, transaction } from './engine.ts'
import { checkRights, ensureRoles } from './roles.ts'
import { stopWith } from './settings.ts'

export const migrationsDir = join(import.meta.dirname, '../supabase/migrations')
/** The folder with the SQL that makes the demonstration distributor. */
const seedsDir = join(import.meta.dirname, '../supabase/seeds')
const { version: appVersion } = JSON.parse(readFileSync(join(import.meta.dirname, '../package.json'), 'utf8')) as {
  version: string
}

/** The text of all migrations, in order. Two versions of Fieldhand with the same text make the same database out of an empty one. */
export const schemaText = () =>
  migrations()
    .map(({ text }) => text)
    .join('\n')

const sqlFilesIn = (dir: string) =>
  readdirSync(dir)
    .filter(file => file.endsWith('.sql'))
    .sort()
    .map(file => join(dir, file))

/** The paths of the files that make the demonstration distributor. */
const seeds = () => sqlFilesIn(seedsDir)

/** The SQL that `seed` runs. The dates in it are counted from the day on which it runs. */
export const seedText = () =>
  seeds()
    .map(file => readFileSync(file, 'utf8'))
    .join('\n')

/** All migrations in the order in which they run. First comes `platform.sql` as version 0: it makes what the hosted service brings by itself. */
export const migrations = (dir = migrationsDir) =>
  [join(import.meta.dirname, 'platform.sql'), ...sqlFilesIn(dir)].map(file => {
    const [, version = '0', name] = /^(?:(\d+)_)?(.*)\.sql$/.exec(basename(file))!
    return { file, version, name, text: readFileSync(file, 'utf8') }
  })

/** A fingerprint of what a migration does. Comments and line breaks do nothing, so they don't change it. */
export const fingerprintOf = (text: string) =>
  createHash('md5').update(text.replace(/--.*/g, '').replace(/\s+/g, ' ').trim()).digest('hex')

/**
 * Runs all pending migrations, or none: half an upgrade would suit neither the old version nor the new one. Answers the names of those that ran.
 * `fresh`: whether the database was empty before.
 */
export async function migrate(pool: pg.Pool, dir = migrationsDir): Promise<{ fresh: boolean; ran: string[] }> {
  await ensureRoles(pool)
  const {
    /** `platform`: whether the database has the list of the migrations that it has run. */
    rows: [firstRow],
  } = await pool.query(`select to_regclass('supabase_migrations.schema_migrations') is not null as platform`)
  /** Whether the database was empty before. */
  const fresh = !firstRow.platform
  /** The migrations that the database has run. `by`: the version of Fieldhand that last changed the database. */
  const { rows } = fresh
    ? { rows: [] }
    : await pool.query<{ version: string; mark: string; by: string | null }>(
        `select version, mark, obj_description('supabase_migrations'::regnamespace) as by from supabase_migrations.schema_migrations`,
      )
  /** The fingerprints of the migrations that this database has run, by the number of the migration. */
  const ranMarks = new Map(rows.map(({ version, mark }) => [version, mark]))
  const allMigrations = migrations(dir)
  /** The fingerprints of the migrations that this version of Fieldhand has, by the number of the migration. */
  const marks = new Map(allMigrations.map(({ version, text }) => [version, fingerprintOf(text)]))
  if ([...ranMarks].some(([number, mark]) => marks.get(number) !== mark)) {
    /** The version of Fieldhand that was the last to change this database. */
    const by = rows[0]?.by
    stopWith(
      by && by !== appVersion
        ? `Fieldhand ${by} has brought these books up to date, and this is ${appVersion}. ` +
            `Go on with ${by}, or put back the backup that you made before the upgrade.`
        : 'This database was made by another version of Fieldhand, and there is no way from it to this one. ' +
            'Go on with that version, or begin anew: name another folder in DATA_DIR, or another database in DATABASE_URL.',
    )
  }
  if (!fresh) await checkRights(pool)
  const pending = allMigrations.filter(({ version }) => !ranMarks.has(version))
  if (!fresh && pending.length)
    console.log('The database is being brought up to date. This can take minutes. Stopped meanwhile, it begins anew.')
  await transaction(pool, async client => {
    for (const { file, version, name } of pending) {
      await runFile(client, file)
      await client.query(
        'insert into supabase_migrations.schema_migrations (version, name, mark) values ($1, $2, $3)',
        [version, name, marks.get(version)],
      )
    }
    // If somebody goes back to an older version, it reads here which version this database needs.
    if (pending.length) await client.query(`comment on schema supabase_migrations is '${appVersion}'`)
  }).catch(async (error: Error & { code?: string }) => {
    if (fresh && (error.code === '42501' || (error.code?.startsWith('42') && (await hasOthersTables(pool)))))
      stopWith(
        `The database in DATABASE_URL can't be filled: ${error.message}. It has to be empty, and its user has to own it.`,
      )
    if (fresh || isOutage(error)) throw error
    stopWith(
      `The database could not be brought up to date. ${error.message}\n` +
        'Nothing of it was changed: the former version of Fieldhand still works on it.',
    )
  })
  return { fresh, ran: pending.map(({ file }) => basename(file)) }
}

/** Puts the demonstration distributor into a database that has just been made: all of it or nothing. `tell` gets the name of each step. */
export async function seed(pool: pg.Pool, tell: (step: string) => void = () => {}): Promise<void> {
  const files = seeds()
  await transaction(pool, async client => {
    for (const [i, file] of files.entries()) {
      tell(`${i + 1} of ${files.length}: ${basename(file).replace(/^\d+_|\.sql$/g, '')}`)
      await runFile(client, file)
    }
  })
}

/** Whether a database has tables or schemas that aren't ours. */
async function hasOthersTables(pool: pg.Pool): Promise<boolean> {
  const { rowCount } = await pool.query(`
    select from pg_class where relnamespace = 'public'::regnamespace
    union all select from pg_namespace where nspname !~ '^(pg_.*|information_schema|public)$'`)
  return !!rowCount
}

/** Pieces of SQL: first those in which a semicolon ends no statement, such as texts, function bodies and comments; then words and single signs. */
const token = /\bE'(?:\\.|[^'\\])*'|'[^']*'|"[^"]*"|(\$\w*\$)[^]*?\1|--.*|\/\*[^]*?\*\/|\bbegin\s+atomic\b|\w+|[^]/gi

/** The statements of a file, and where each begins. */
function statementsIn(text: string): { sql: string; index: number }[] {
  const found = []
  /** Where the statement begins that is being read. */
  let index = 0
  // How many blocks (`begin atomic` or `case`) are open. Within them, a semicolon doesn't end the statement.
  let depth = 0
  for (const { 0: one, index: at } of text.matchAll(token)) {
    const word = one.toLowerCase()
    if (/^begin\s/.test(word) || (depth && word === 'case')) depth += 1
    else if (depth && word === 'end') depth -= 1
    else if (one === ';' && !depth) {
      found.push({ sql: text.slice(index, at), index })
      index = at + 1
    }
  }
  return [...found, { sql: text.slice(index), index }]
}

/** Runs the statements of a file one by one: of several at once, the engine doesn't say which has failed. */
async function runFile(client: pg.PoolClient, file: string): Promise<void> {
  const text = readFileSync(file, 'utf8')
  for (const { sql, index } of statementsIn(text)) {
    await client.query(sql).catch((error: pg.DatabaseError) => {
      const at = index + (Number(error.position) || /^(\s|--.*)*/.exec(sql)![0].length + 1)
      const line = text.slice(0, at).split('\n').length
      const why = [error.message, error.detail, error.where].filter(Boolean).join(' · ')
      throw Object.assign(new Error(`${basename(file)}, line ${line}: ${why}`, { cause: error }), { code: error.code })
    })
  }
}
