// `npm run move`: copies all data from the embedded engine to the Postgres server in DATABASE_URL.
import './node.ts'
import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type pg from 'pg'
import { movedFolderOf, movedToFile } from './embedded.ts'
import { isOutage, openEngine, openServer, transaction } from './engine.ts'
import { lockFolder } from './lock.ts'
import { migrate } from './migrate.ts'
import { readSettings, stopWith } from './settings.ts'

/** A table to be copied. `columns`: the names of its columns as a list for SQL, without those that the database computes. */
interface Table {
  name: string
  columns: string
  /** The column that the database numbers by itself. */
  numbered: string | null
  /**
   * `unlink`: SQL that drops the table's foreign keys, because rows come table by table, and the constraints that older rows may break (`not valid`).
   * `link`: SQL that restores both.
   */
  unlink: string | null
  link: string | null
}

/** Reads all tables, each as a `Table`. */
const tablesSql = `
  select c.oid::regclass::text as name,
    (select string_agg(quote_ident(attname), ', ') from pg_attribute
     where attrelid = c.oid and attnum > 0 and not attisdropped and attgenerated = '') as columns,
    (select attname from pg_attribute where attrelid = c.oid and attidentity <> '') as numbered,
    string_agg('drop constraint ' || quote_ident(conname), ', ') as unlink,
    string_agg('add constraint ' || quote_ident(conname) || ' ' || pg_get_constraintdef(k.oid), ', ') as link
  from pg_class c left join pg_constraint k on conrelid = c.oid and (contype = 'f' or not convalidated)
  where relkind = 'r' and relnamespace in ('public'::regnamespace, 'private'::regnamespace, 'auth'::regnamespace)
  group by c.oid`

/** Copies every row into a database that has the same tables and no distributor yet. `tell` gets the percentage after each tenth. */
export async function copyRows(from: pg.Pool, to: pg.Pool, tell: (percent: number) => void = () => {}): Promise<void> {
  const { rows: allTables } = await to.query<Table>(tablesSql)
  await transaction(from, source =>
    transaction(to, async target => {
      let totalRows = 0
      for (const { name } of allTables) {
        const { rows } = await source.query<{ count: string }>(`select count(*) from ${name}`)
        totalRows += Number(rows[0]!.count)
      }
      let copiedRows = 0
      const tenthsDone = () => Math.floor((10 * copiedRows) / totalRows)
      /** Changes every table by the SQL that `change` answers for it. False leaves a table as it is. */
      const alterEach = async (change: (table: Table) => string | false) => {
        for (const table of allTables) {
          const text = change(table)
          if (text) await target.query(`alter table ${table.name} ${text}`)
        }
      }
      await alterEach(({ unlink }) => unlink ?? false)
      // Triggers stay off, because the rows that they have written are copied, too.
      await alterEach(() => 'disable trigger user')
      /** `numbered`: the column that the database numbers by itself. */
      for (const { name, columns, numbered } of allTables) {
        await target.query(`delete from ${name}`)
        await source.query(`declare found no scroll cursor for select to_json(t)::text as row from ${name} t`)
        for (;;) {
          const { rows } = await source.query<{ row: string }>('fetch 1000 from found')
          if (!rows.length) break
          await target.query(
            `insert into ${name} (${columns}) overriding system value select ${columns} from json_populate_recordset(null::${name}, $1)`,
            [`[${rows.map(({ row }) => row).join()}]`],
          )
          const before = tenthsDone()
          copiedRows += rows.length
          if (tenthsDone() > before) tell(10 * tenthsDone())
        }
        await source.query('close found')
        if (numbered)
          await target.query(
            `select setval(pg_get_serial_sequence('${name}', '${numbered}'), max(${numbered})) from ${name}`,
          )
      }
      await alterEach(() => 'enable trigger user')
      await alterEach(({ link }) => link ?? false)
    }),
  )
}

async function move(): Promise<void> {
  const { data, databaseUrl: url } = readSettings()
  if (!url) return stopWith('Name the Postgres server in DATABASE_URL.')
  if (!lockFolder(data)) stopWith(`Fieldhand is running on ${data}. Stop it first.`)
  const dataDir = join(data, 'db')
  const [fromEngine, toEngine] = [await openEngine({ dataDir, hadDatabase: true }), await openServer(url)]
  await migrate(fromEngine.pool)
  await migrate(toEngine.pool)
  const { rowCount } = await toEngine.pool.query('select from distributors limit 1')
  if (rowCount) stopWith('The database in DATABASE_URL already has a distributor. Name an empty one.')
  await copyRows(fromEngine.pool, toEngine.pool, percent => console.log(`${percent} % of the rows are there.`))
  await Promise.all([fromEngine.close(), toEngine.close()])
  // The old data folder gets another name. Otherwise a start without DATABASE_URL would go on with the old data.
  renameSync(dataDir, movedFolderOf(dataDir))
  const { host, pathname } = new URL(url)
  writeFileSync(join(movedFolderOf(dataDir), movedToFile), host + pathname)
  console.log(
    `The books are in DATABASE_URL now: start with it from here on. What they were stays in ${movedFolderOf(dataDir)}.`,
  )
}

if (process.argv[1] === import.meta.filename)
  await move().catch((error: Error) => {
    console.error('said' in error || isOutage(error) ? error.message : error)
    // The process has to be ended here, because engines that are still open would keep it running.
    process.exit(1)
  })
