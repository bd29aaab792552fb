// Twenty reps who make and sign invoices at the same time, by the requests that pages send. How many succeed in a second tells something only on a
// quiet machine, but none may fail on any.
import { randomUUID } from 'node:crypto'
import { transaction } from '../../backend/engine.ts'
import { press, raise, type Shop } from '../backend/acts.ts'
import { testBackend, type Login, type TestBackend } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, type Row } from '../backend/make.ts'
import type { Finding, Wanted } from './run.ts'

/** Orders a second. */
const goal = 100
/** For so many seconds orders are counted, after so many that aren't. */
const seconds = 10
const warmUp = 5

/** Twenty territories, each with a van and a hundred stores that were called on ten times, and a catalogue of 1,500 parts. */
const fill = `
  insert into territories (distributor_id, name) select id, lpad(n::text, 2, '0') from distributors, generate_series(1, 20) n;
  insert into rn_stock_locations (distributor_id, territory_id, kind, name) select distributor_id, id, 'territory', name from territories;
  insert into accounts (distributor_id, territory_id, name) select distributor_id, id, 'Store ' || name || '-' || n from territories, generate_series(1, 100) n;
  insert into rn_products (distributor_id, part_no, part_short)
  select id, 'K' || n || '-' || n % 9, 'K' || n from distributors, generate_series(1, 1500) n;
  set local session_replication_role = replica;
  insert into rn_visits (distributor_id, account_id, territory_id, visit_date, source, status)
  select distributor_id, id, territory_id, date '2026-01-01' + 7 * n, 'app', 'complete' from accounts, generate_series(1, 10) n;
  insert into rn_visit_lines (distributor_id, visit_id, account_id, part_no, ordered)
  select distributor_id, id, account_id, 'K' || n, 2 from rn_visits, generate_series(1, 8) n;
  insert into rn_invoices (distributor_id, account_id, territory_id, visit_id, kind, status, doc_date)
  select distributor_id, account_id, territory_id, id, 'product', 'signed', visit_date from rn_visits;
  insert into rn_invoice_lines (distributor_id, invoice_id, account_id, part_no, qty)
  select distributor_id, id, account_id, 'K' || n, 2 from rn_invoices, generate_series(1, 8) n;
  insert into rn_invoice_totals (invoice_id, distributor_id, account_id, lines) select id, distributor_id, account_id, 8 from rn_invoices`

/** Each four territories become one. Its van has the movements of ten years. */
const merge = `
  create temporary table one on commit drop as
  select id, first_value(id) over (partition by (row_number - 1) / 4 order by name) as into_id
  from (select id, name, row_number() over (order by name) from territories) t;
  update profiles set territory_id = into_id from one where territory_id = one.id;
  update accounts set territory_id = into_id from one where territory_id = one.id;
  insert into rn_stock_moves (distributor_id, location_id, part_no, qty, reason, occurred_at)
  select l.distributor_id, l.id, p.part_no, case n % 2 when 0 then 9 else -7 end, case n % 2 when 0 then 'load' else 'sale' end,
         now() - n * interval '75 minutes'
  from generate_series(1, 70000) n
  join (select part_no, row_number() over (order by part_no) as nth from rn_products) p on p.nth = n / 2 % 200 + 1
  cross join rn_stock_locations l where l.territory_id in (select into_id from one)`

/** A rep makes an invoice for two of each part, and the store signs it. */
export async function order(at: Shop, rep: Login, parts: string[]): Promise<void> {
  const { paper, ...refused } = await raise(rep, press(at, rep, Object.fromEntries(parts.map(part => [part, 2]))))
  if (!paper) throw new Error(JSON.stringify(refused))
  const { id, doc_date, week_ending } = paper.doc
  const moment = new Date().toISOString()
  const { data, error } = await rep.client.rpc('rn_sign', {
    p_docs: [{ id, mark: paper.mark }],
    p_ink: {
      ink_id: randomUUID(),
      signature: 'data:image/png;base64,AAAA',
      signed_at: moment,
      received_by: 'Lee',
      paid_by: 'charge',
    },
    p_submit: { delivered_at: moment, delivered_by: rep.id, doc_date, week_ending, short: [] },
  })
  if ((data as Row | null)?.paper?.doc.status !== 'signed') throw new Error(JSON.stringify(error ?? data))
}

/** All reps work at once. `where` describes their vans for the report. */
async function atOnce(backend: TestBackend, reps: Login[], distributor_id: string, where: string): Promise<Finding> {
  const products = await backend.sql('select * from rn_products order by part_no limit 200')
  const stores = await backend.sql(
    'select distinct on (a.id) a.*, p.id as rep from accounts a join profiles p using (territory_id) order by a.id, random()',
  )
  const failed: string[] = []
  let done = 0
  // Orders of the first seconds don't count, because each connection still has to plan its queries.
  const start = performance.now() + warmUp * 1000
  await Promise.all(
    reps.map(async rep => {
      const own = stores.filter(store => store.rep === rep.id)
      for (let nth = 0; performance.now() < start + seconds * 1000; nth++) {
        const store = own[nth % own.length]!
        const parts = Array.from({ length: 8 }, (_, i) => products[(nth * 8 + i) % 200]!.part_no as string)
        const shop = { distributor_id, store, territory: { id: store.territory_id }, products } as unknown as Shop
        await order(shop, rep, parts).then(
          () => (done += Number(performance.now() > start)),
          (error: Error) => failed.push(error.message),
        )
      }
    }),
  )
  const rate = done / ((performance.now() - start) / 1000)
  return {
    name: `raise: twenty reps ${where}: ${Math.round(rate)} orders a second, ${failed.length} failed`,
    ratio: failed.length ? Infinity : goal / rate,
    limit: 1,
    why: failed.slice(0, 3),
  }
}

/** Fills the database, and signs the reps in. */
export async function twentyReps(backend: TestBackend): Promise<{ distributor_id: string; reps: Login[] }> {
  const { id: distributor_id } = await aDistributor(backend)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD' })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  await transaction(backend.pool, client => client.query(fill))
  const territories = await backend.sql('select id from territories order by name')
  const reps = await Promise.all(
    territories.map(({ id }) => backend.login({ role: 'fieldhand', distributor_id, territory_id: id })),
  )
  await backend.sql('vacuum analyze')
  return { distributor_id, reps }
}

export async function benchRaise(isWanted: Wanted): Promise<Finding[]> {
  if (!isWanted('raise: twenty reps')) return []
  const backend = await testBackend()
  try {
    const { distributor_id, reps } = await twentyReps(backend)
    const apart = await atOnce(backend, reps, distributor_id, 'with a van each that nothing has moved on')
    await transaction(backend.pool, client => client.query(merge))
    await backend.sql('vacuum analyze')
    return [apart, await atOnce(backend, reps, distributor_id, 'on five vans with ten years of movements')]
  } finally {
    await backend.stop()
  }
}
