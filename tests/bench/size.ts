// What row rules cost at size: the reads that pages make most, by a login and by the service key, which no rule binds, in turns.
import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import pg from 'pg'
import type { Claims } from '../../backend/auth/tokens.ts'
import { transaction } from '../../backend/engine.ts'
import { migrate, schemaText } from '../../backend/migrate.ts'
import { readCatalogue } from '../../backend/rest/catalogue.ts'
import { run } from '../../backend/rest/run.ts'
import { startPostgres } from '../postgres.ts'

interface Read {
  name: string
  who: string[]
  sql: string
  /** What the service reads, where a login's rules alone narrow its read to the same rows. */
  same?: string
}

const workers = ['rep', 'admin', 'manager']
const documents = 'select id, document_no, status, doc_date, invoice_total, line_count from rn_invoice_summary'

/** The ids that a page has at hand: a store, its territory and van, that territory's stores, 150 of their calls, the last week. */
interface Known { store: string, territory: string, van: string, stores: string, calls: string, week: string }

const reads = ({ store, territory, van, stores, calls, week }: Known): Read[] => [
  { name: 'every store', who: ['admin', 'manager'], sql: 'select * from accounts order by name' },
  { name: 'its stores', who: ['rep'], sql: 'select * from accounts order by name', same: `select * from accounts where territory_id = '${territory}' order by name` },
  { name: 'the settings of 60 stores', who: workers, sql: `select * from rn_account_settings where account_id = any ('${stores}') order by account_id` },
  { name: 'a shelf', who: workers, sql: `select * from rn_account_products where account_id = '${store}' and active order by sort, id` },
  { name: 'a shelf\'s prices', who: workers, sql: `select * from rn_account_pricing where account_id = '${store}' order by part_no` },
  { name: 'a store\'s calls', who: workers, sql: `select * from rn_visits where account_id = '${store}' order by visit_date desc, id` },
  { name: 'the last calls on 60 stores', who: workers, sql: `select * from rn_last_visit where account_id = any ('${stores}') order by account_id` },
  { name: 'the lines of 150 calls', who: workers, sql: `select * from rn_visit_lines where visit_id = any ('${calls}') order by id` },
  { name: 'a store\'s documents', who: [...workers, 'store'], sql: `${documents} where account_id = '${store}' order by doc_date desc, id` },
  { name: 'a week\'s documents', who: ['admin', 'manager'], sql: `${documents} where week_ending = '${week}' order by id` },
  {
    name: 'its week\'s documents', who: ['rep'], sql: `${documents} where week_ending = '${week}' order by id`,
    same: `${documents} where week_ending = '${week}' and account_id = any ('${stores}') order by id`,
  },
  { name: 'the newest documents', who: ['admin', 'manager'], sql: `${documents} order by doc_date desc, created_at desc, id` },
  {
    name: 'the lines of 50 documents', who: [...workers, 'store'],
    sql: `select * from rn_invoice_lines where invoice_id in (select id from rn_invoices where account_id = '${store}') order by id`,
  },
  {
    name: 'what a van holds', who: workers, sql: `select * from rn_stock_on_hand where location_id = '${van}' order by part_no`,
    same: `select location_id, part_no, sum(qty) as on_hand, max(occurred_at) as last_moved from rn_stock_moves
      where location_id = '${van}' group by location_id, part_no order by part_no`,
  },
  {
    name: 'a week\'s payouts', who: ['admin', 'manager'],
    sql: `select l.*, r.week_ending from rn_spiff_lines l join rn_spiff_runs r on r.id = l.run_id where r.week_ending = '${week}' order by l.id`,
  },
  { name: 'the figures of Home', who: ['admin', 'manager'], sql: `select rn_home_rollup('${week}', '${week}') - 'hand' as figures` },
  { name: 'the catalogue', who: ['rep', 'store'], sql: 'select * from rn_products order by id' },
]

/** Every read that row rules make dearer, or not, by how many times. */
export async function benchSize(): Promise<{ name: string, ratio: number, limit: number }[]> {
  const given = process.env.DATABASE_URL
  const server = given ? { url: given, stop() {} } : await startPostgres()
  if (!server) throw new Error('There is no Postgres server to measure on.')
  // One connection for all: two of them can differ by more than what is measured.
  const pool = new pg.Pool({ connectionString: await filled(server.url), max: 1 })
  try {
    const { mark } = await readCatalogue(pool)
    const { rows: people } = await pool.query<{ name: string, sub: string }>(`select split_part(email, '@', 1) as name, id as sub from profiles`)
    const ask = async (caller: Claims, sql: string) => {
      const text = `with r as (${sql} limit 1000) select (select coalesce(json_agg(r.*), '[]') from r)::text`
      return (await run(pool, caller, mark, { text, values: [] }))[0]
    }
    const found = []
    for (const { name, who, sql, same = sql } of reads(await known(pool))) {
      for (const person of who) {
        const login: Claims = { role: 'authenticated', sub: people.find(one => one.name === person)!.sub }
        const ruled = () => ask(login, sql)
        const free = () => ask({ role: 'service_role' }, same)
        const answer = await ruled()
        if (answer === '[]' || answer !== await free()) throw new Error(`"${name}" reads other rows as ${person} than without row rules.`)
        found.push({ name: `${person}: ${name}`, ratio: await compare(ruled, free), limit: 1.3 })
      }
    }
    return found
  } finally {
    await pool.end()
    server.stop()
  }
}

async function known(pool: pg.Pool): Promise<Known> {
  const { rows: [ids] } = await pool.query<Known>(`
    select s.id as store, s.territory_id as territory, v.id as van, (select max(week_ending)::text from rn_visits) as week,
      (select array_agg(id)::text from accounts where territory_id = s.territory_id) as stores,
      (select array_agg(id)::text from (select id from rn_visits where territory_id = s.territory_id order by created_at desc, id limit 150) c) as calls
    from accounts s join rn_stock_locations v on v.territory_id = s.territory_id
    where s.name = 'Store 01-01'`)
  return ids!
}

/** The address of a database that `size.sql` has filled. It stays on its server until the schema is another. */
async function filled(server: string): Promise<string> {
  const fill = readFileSync(join(import.meta.dirname, 'size.sql'), 'utf8')
  const name = `fieldhand_size_${createHash('sha256').update(schemaText()).update(fill).digest('hex').slice(0, 16)}`
  const url = Object.assign(new URL(server), { pathname: `/${name}` }).href
  const main = new pg.Client(server)
  await main.connect()
  try {
    const { rows } = await main.query<{ datname: string }>(`select datname from pg_database where datname like 'fieldhand\\_size\\_%'`)
    if (rows.some(row => row.datname === name)) return url
    for (const { datname } of rows) await main.query(`drop database ${datname}`)
    const draft = `${name}_draft`
    await main.query(`create database ${draft}`)
    const pool = new pg.Pool({ connectionString: Object.assign(new URL(server), { pathname: `/${draft}` }).href })
    await migrate(pool)
    await transaction(pool, client => client.query(fill))
    await pool.query('vacuum analyze')
    await pool.end()
    await main.query(`alter database ${draft} rename to ${name}`)
    return url
  } finally {
    await main.end()
  }
}

/** How many times as long `one` takes as `other`, by their medians. They take turns, so that a busy machine slows both alike. */
async function compare(one: () => Promise<unknown>, other: () => Promise<unknown>): Promise<number> {
  const times: [number[], number[]] = [[], []]
  const end = performance.now() + 1000
  while (times[0].length < 15 || performance.now() < end) {
    for (const [i, work] of [one, other].entries()) {
      const start = performance.now()
      await work()
      times[i]!.push(performance.now() - start)
    }
  }
  const [a, b] = times.map(list => list.sort((x, y) => x - y)[list.length >> 1]!)
  return a! / b!
}
