// How much row rules slow reads in a large database. The most frequent requests of pages are sent by a login, to which the rules apply, and in turns
// by the service role, to which they don't.
import { createClient } from '@supabase/supabase-js'
import { signToken } from '../../backend/auth/tokens.ts'
import { openEngine } from '../../backend/engine.ts'
import { newKeys } from '../../backend/keys.ts'
import { startBackend } from '../../backend/server.ts'
import { rnFetchAll } from '../../public/data/paged.ts'
import { filled } from './filled.ts'
import type { Finding, Wanted } from './run.ts'

/**
 * What the requests name: a store, its territory and van, the territory's stores, 150 of their calls, and so on. Lists of ids have commas between
 * them.
 */
interface Known {
  distributor: string
  store: string
  territory: string
  van: string
  stores: string
  calls: string
  documents: string
  week: string
  halfYear: string
}

const size = { territories: 20, stores: 60, weeks: 50 }
const limit = 1.3
const workers = ['rep', 'admin', 'manager']
const documents =
  'rn_invoice_summary?select=id,kind,status,document_no,doc_date,week_ending,billed_total,cost_total,incentive_total,signed_at,delivered_at,voided_at'

/**
 * The requests, and who sends them. Without rules, some would answer more rows. `same` is a filter with which they answer the same ones. `most`
 * replaces the usual limit.
 */
function reads(known: Known): { name: string; who: string[]; ask: string; same?: string; most?: number }[] {
  const ours = `&distributor_id=eq.${known.distributor}`
  return [
    { name: 'every store', who: ['admin', 'manager'], ask: 'accounts?select=*&order=name' },
    {
      name: 'its stores',
      who: ['rep'],
      ask: 'accounts?select=*&order=name',
      same: `&territory_id=eq.${known.territory}`,
    },
    {
      name: 'the settings of 60 stores',
      who: workers,
      ask: `rn_account_settings?select=*&order=account_id&account_id=in.(${known.stores})`,
    },
    {
      name: 'a shelf',
      who: workers,
      ask: `rn_account_products?select=*&order=sort,id&active=eq.true&account_id=eq.${known.store}`,
    },
    {
      name: "a shelf's prices",
      who: workers,
      ask: `rn_account_pricing?select=*&order=part_no&account_id=eq.${known.store}`,
    },
    {
      name: "a store's calls",
      who: workers,
      ask: `rn_visits?select=*&order=visit_date.desc,id&account_id=eq.${known.store}`,
    },
    {
      name: 'the last calls on 60 stores',
      who: workers,
      ask: `rn_last_visit?select=*&order=account_id&account_id=in.(${known.stores})`,
      // The read takes only a millisecond, and the rules of two tables apply.
      most: 1.5,
    },
    {
      name: 'the lines of 150 calls',
      who: workers,
      ask: `rn_visit_lines?select=*&order=id&visit_id=in.(${known.calls})`,
    },
    {
      name: "a store's documents",
      who: [...workers, 'store'],
      ask: `${documents}&order=doc_date.desc,id&account_id=eq.${known.store}`,
      // For the same reason.
      most: 1.5,
    },
    {
      name: 'the lines of its documents',
      who: [...workers, 'store'],
      ask: `rn_invoice_lines?select=*&order=id&invoice_id=in.(${known.documents})`,
    },
    {
      name: "a week's documents",
      who: ['admin', 'manager'],
      ask: `${documents}&order=id&week_ending=eq.${known.week}`,
      same: ours,
    },
    {
      name: "a week's documents of 60 stores",
      who: workers,
      ask: `${documents}&order=id&week_ending=eq.${known.week}&account_id=in.(${known.stores})`,
    },
    {
      name: 'the newest documents',
      who: ['admin', 'manager'],
      ask: `${documents},account_name&order=doc_date.desc,created_at.desc,id`,
      same: ours,
    },
    {
      name: 'what a van holds',
      who: workers,
      ask: `rn_stock_on_hand?select=*&order=part_no&location_id=eq.${known.van}`,
    },
    {
      name: "a week's payouts",
      who: ['admin', 'manager'],
      ask: `rn_spiff_lines?select=*,rn_spiff_runs!inner(week_ending)&order=id&rn_spiff_runs.week_ending=eq.${known.week}`,
    },
    { name: 'the catalogue', who: ['rep', 'store'], ask: 'rn_products?select=*&order=id' },
  ]
}

/** Reports on the whole distributor, compared with adding up its 500,000 document lines once. Some reports have to do that several times. */
const reports = [
  { name: 'live months', ask: 'rn_report_live_months', given: { p_with_test: false }, limit: 1 },
  {
    name: 'what shelves sold and got',
    ask: 'rn_sold_vs_restocked_json',
    given: { p_year: new Date().getFullYear(), p_accounts: null },
    limit: 8,
  },
  { name: 'what dealers bought by the old sheets', ask: 'rn_history_bundle', given: { p_part: 'vm' }, limit: 1.5 },
  { name: 'what dealers sold by the old sheets', ask: 'rn_history_bundle', given: { p_part: 'rv' }, limit: 8 },
]

/** Measures on the server that `DATABASE_URL` names. */
export async function benchSize(isWanted: Wanted): Promise<Finding[]> {
  const engine = await openEngine({ url: await filled(process.env.DATABASE_URL!, 'size', size) })
  const keys = newKeys()
  const backend = await startBackend({ engine, keys })
  try {
    const {
      rows: [known],
    } = await engine.pool.query<Known>(atHand)
    const { rows: logins } = await engine.pool.query<{ id: string; name: string }>(
      `select id, split_part(email, '@', 1) as name from profiles`,
    )
    const found = []
    for (const { name, who, ask, same = '', most = limit } of reads(known!)) {
      for (const person of who.filter(person => isWanted(`${person}: ${name}`))) {
        const as = (role: 'authenticated' | 'service_role', filter: string) => {
          const sub = logins.find(login => login.name === person)!.id
          const authorization = `Bearer ${signToken({ role, sub, exp: Date.now() / 1000 + 3600 }, keys.signing)}`
          return async () =>
            (await fetch(`${backend.url}/rest/v1/${ask}${filter}`, { headers: { authorization } })).text()
        }
        const [ruled, free] = [as('authenticated', ''), as('service_role', same)]
        const rows = await ruled()
        if (!rows.startsWith('[{') || rows !== (await free()))
          throw new Error(`As ${person}, "${name}" reads other rows than without row rules.`)
        found.push({ name: `${person}: ${name}`, ratio: await compareTwice(ruled, free, most), limit: most })
      }
    }
    const admin = logins.find(login => login.name === 'admin')!.id
    const token = signToken({ role: 'authenticated', sub: admin, exp: Date.now() / 1000 + 3600 }, keys.signing)
    const client = createClient(backend.url, keys.publishable, {
      accessToken: async () => token,
      // Node 20 has no WebSocket for what nothing here uses.
      realtime: { transport: class {} as never },
    })
    for (const { name, ask, given, limit } of reports.filter(({ name }) => isWanted(`report: ${name}`))) {
      const report = async () => client.rpc(ask, given).throwOnError()
      const pass = () => engine.pool.query('select sum(amount) from rn_invoice_lines')
      found.push({ name: `report: ${name}`, ratio: await compareTwice(report, pass, limit), limit })
    }

    const half = () =>
      client
        .from('rn_invoice_summary')
        .select('id,week_ending,billed_total,cost_total')
        .gt('week_ending', known!.halfYear)
    const pages = 'report: 26 weeks of documents, a page as quick as the first'
    if (isWanted(pages)) {
      const whole = async () => (await rnFetchAll(half)).data.length
      const number = Math.ceil((await whole()) / 1000)
      const first = async () => half().order('id').limit(1000)
      found.push({ name: pages, ratio: (await compareTwice(whole, first, 2 * number)) / number, limit: 2 })
    }
    return found
  } finally {
    await backend.close()
    await engine.close()
  }
}

const atHand = `
  select s.distributor_id as distributor, s.id as store, s.territory_id as territory, v.id as van, (select max(week_ending)::text from rn_visits) as week,
    (select (max(week_ending) - 182)::text from rn_visits) as "halfYear",
    (select string_agg(id::text, ',') from accounts where territory_id = s.territory_id) as stores,
    (select string_agg(id::text, ',') from rn_invoices where account_id = s.id) as documents,
    (select string_agg(id::text, ',') from (select id from rn_visits where territory_id = s.territory_id order by created_at desc, id limit 150) c) as calls
  from accounts s join rn_stock_locations v on v.territory_id = s.territory_id
  where s.name = 'Store 01-01'`

/** Measures once more if the result is over the limit: something else may have had the machine for a moment. */
async function compareTwice(one: () => Promise<unknown>, other: () => Promise<unknown>, most = limit): Promise<number> {
  const ratio = await compare(one, other)
  return ratio > most ? Math.min(ratio, await compare(one, other)) : ratio
}

/**
 * How many times as long `one` takes as `other`. They take turns, so that a busy machine slows both alike. Their lower quartiles are compared,
 * because whatever else the machine does only adds time.
 */
async function compare(one: () => Promise<unknown>, other: () => Promise<unknown>): Promise<number> {
  const times: [number[], number[]] = [[], []]
  const end = performance.now() + 1000
  while (times[0].length < 20 || performance.now() < end) {
    for (const [i, work] of [one, other].entries()) {
      const start = performance.now()
      await work()
      times[i]!.push(performance.now() - start)
    }
  }
  const [a, b] = times.map(list => list.sort((x, y) => x - y)[list.length >> 2]!)
  return a! / b!
}
