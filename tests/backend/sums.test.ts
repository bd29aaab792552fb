// Sums that the database keeps for reports, held against the same sums added up anew.
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { SoldPart } from '../../public/dashboard/cards/sold-rows.ts'
import type { LiveStore } from '../../public/history/live.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, aVan, aWarehouse, wrongStock, type Row } from './make.ts'

let backend: TestBackend
let firm: string
let territory: Row

beforeAll(async () => {
  backend = await testBackend()
  firm = String((await aDistributor(backend)).id)
  territory = await aTerritory(backend, firm)
  for (let n = 0; n < 3; n++) await aStore(backend, territory)
})
afterAll(() => backend?.stop())

/** A random row of the table. The statement itself picks it, because others change the table at the same time. */
const any = (table: string) => `(select id from ${table} order by random() limit 1)`
const number = (upTo: number) => `floor(random() * ${upTo})::integer`

/** What can happen when people write at once: one of two that wait for each other is refused, or a row has just been deleted. */
const happens = /^taken back|deadlock|foreign key|outside your reach|still has calls|cannot be deleted/

/** Runs these side by side, eight at a time. One in five is taken back when its work is done. */
async function atOnce(acts: string[], turns: number, mayFail = happens): Promise<void> {
  const act = async (nth: number) => {
    const work = acts[Math.floor(Math.random() * acts.length)]!
    const end = nth % 5 ? '' : `raise exception 'taken back';`
    await backend
      .sql(`do $$ begin ${work}; set constraints all immediate; perform pg_sleep(random() * 0.01); ${end} end $$`)
      .catch((error: Error) => {
        if (!mayFail.test(error.message)) throw error
      })
  }
  for (let turn = 0; turn < turns; turn++) await Promise.all(Array.from({ length: 8 }, (_, nth) => act(nth)))
}

test('what documents come to stands as their lines say, whoever writes them at once', async () => {
  const line = (document: string) => `
    insert into rn_invoice_lines (distributor_id, invoice_id, part_no, qty, unit_price, unit_incentive)
    select '${firm}', id, 'K' || n, ${number(9)} - 2, case when random() < 0.8 then random() * 90 end, random() * 3
    from (select ${document} as id) d, generate_series(1, 1 + ${number(4)}) n where id is not null`
  const document = `
    insert into rn_invoices (distributor_id, account_id, kind, doc_date)
    select '${firm}', ${any('accounts')}, case when random() < 0.3 then 'oem' else 'product' end, '2026-03-02'`
  await backend.sql(document)
  await atOnce(
    [
      document,
      line(any('rn_invoices')),
      line(any('rn_invoices')),
      `update rn_invoice_lines set qty = ${number(9)}, unit_price = 7.77 where id in (select id from rn_invoice_lines order by random() limit 3)`,
      `update rn_invoice_lines set invoice_id = ${any('rn_invoices')} where id = ${any('rn_invoice_lines')}`,
      `delete from rn_invoice_lines where id = ${any('rn_invoice_lines')}`,
      `update rn_invoices set account_id = ${any('accounts')} where id = ${any('rn_invoices')}`,
      `update rn_invoices set week_ending = '2026-03-06'::date + ${number(9)} where id = ${any('rn_invoices')}`,
      `delete from rn_invoices where id = ${any('rn_invoices')} and random() < 0.3`,
    ],
    40,
  )
  const wrong = await backend.sql(`
    select i.id, l.*, t.* from rn_invoices i
    cross join lateral (
      select sum(amount) as amount, sum(net_amount) as net, sum(incentive_amount) as incentive, sum(qty) as qty, count(*) as lines,
             count(*) filter (where unit_price is null) as unpriced
      from rn_invoice_lines where invoice_id = i.id) l
    left join rn_invoice_totals t on t.invoice_id = i.id
    where (t.account_id, t.amount, t.net_amount, t.incentive_amount, t.qty, t.lines, t.unpriced, t.week_ending)
      is distinct from (i.account_id, l.amount, l.net, l.incentive, l.qty, l.lines, l.unpriced, i.week_ending)`)
  expect(wrong).toEqual([])
  const [{ written }] = (await backend.sql(
    'select count(*)::integer as written from rn_invoice_totals where lines > 1',
  )) as [{ written: number }]
  expect(written).toBeGreaterThan(0)
})

test('what shelves sold and got stands as their calls say, in whatever spelling, whoever writes them at once', async () => {
  const products = { 'K7-5': 'K7', 'B-12': null }
  for (const [part_no, part_short] of Object.entries(products))
    await aRow(backend, 'rn_products', { distributor_id: firm, part_no, part_short })
  const named: Record<string, string> = { 'K7-5': 'K7-5', K7: 'K7-5', '0k7': 'K7-5', 'B-12': 'B-12', '0Z9': 'Z9' }
  const days = `(date '2025-12-20' + ${number(24)})`
  const call = `
    with call as (
      insert into rn_visits (distributor_id, account_id, visit_date, source)
      select '${firm}', ${any('accounts')}, ${days}, case when random() < 0.5 then 'app' else 'import' end returning id)
    insert into rn_visit_lines (distributor_id, visit_id, part_no, counted, ordered)
    select '${firm}', id, part_no, case when random() < 0.7 then ${number(9)} end, ${number(9)}
    from call, unnest('{${Object.keys(named).join()}}'::text[]) part_no where random() < 0.6`
  const lines = (share: number) => `where id in (select id from rn_visit_lines where random() < ${share})`
  await atOnce(
    [
      call,
      call,
      call,
      `update rn_visit_lines set counted = ${number(9)}, note = 'again' ${lines(0.05)}`,
      `update rn_visit_lines set delivered = ${number(5)} ${lines(0.05)}`,
      `update rn_visits set visit_date = ${days} where id = ${any('rn_visits')}`,
      `update rn_visits set account_id = ${any('accounts')} where id = ${any('rn_visits')}`,
      `delete from rn_visit_lines ${lines(0.03)}`,
      `delete from rn_visits where id = ${any('rn_visits')} and random() < 0.5`,
    ],
    40,
  )
  // Somebody begins half of the calls. The others were opened for goods that came in, which aren't on the shelf yet.
  await backend.sql('update rn_visits set visited_by = gen_random_uuid() where random() < 0.5')

  const admin = await backend.login({ role: 'distributor_admin', distributor_id: firm })
  for (const year of [2025, 2026]) {
    const written = await backend.sql<{ shelf: string; part_no: string; counted: string | null; put: string }>(`
      select v.account_id as shelf, part_no, counted, coalesce(delivered, ordered, 0) as put
      from rn_visits v join rn_visit_lines l on l.visit_id = v.id
      where extract(year from visit_date) = ${year} and (source = 'import' or visited_by is not null)
      order by visit_date, week_ending, l.id`)
    const shelves = new Map<string, { sold: number; restocked: number; counts: number; last: number; put: number }>()
    for (const { shelf, part_no, counted, put } of written) {
      const key = `${shelf} ${named[part_no]}`
      const sum = shelves.get(key) ?? { sold: 0, restocked: 0, counts: 0, last: 0, put: 0 }
      shelves.set(key, sum)
      if (counted !== null) {
        if (sum.counts++) {
          sum.sold += sum.last + sum.put - Number(counted)
          sum.restocked += sum.put
        }
        sum.last = Number(counted)
        sum.put = 0
      }
      sum.put += Number(put)
    }
    const anew = [...shelves].filter(([, { counts, sold, restocked }]) => counts > 1 && (sold || restocked))
    const kept = new Map<string, number[]>()
    for (const { id } of await backend.sql<{ id: string }>('select id from accounts')) {
      const { data } = await admin.client.rpc('rn_sold_vs_restocked_json', { p_year: year, p_accounts: [id] })
      for (const { part, sold, restocked } of data as SoldPart[]) kept.set(`${id} ${part}`, [sold, restocked])
    }
    expect(kept).toEqual(new Map(anew.map(([key, { sold, restocked }]) => [key, [sold, restocked]])))
    expect(anew.length).toBeGreaterThan(2)
  }
  expect(await backend.sql('select * from private.due_sums')).toEqual([])
})

test('what stores bought by month and call stands as their documents say, whatever becomes of these and of the store', async () => {
  const days = `(date '2025-12-10' + ${number(70)})`
  /** One of a few calls, or none. */
  const call = `(array(select id from rn_visits order by id limit 9))[1 + ${number(12)}]`
  const bought = `
    with document as (
      insert into rn_invoices (distributor_id, account_id, visit_id, kind, product_kind, doc_date, status, signed_on_paper, delivered_at)
      select '${firm}', ${any('accounts')}, ${call}, case when random() < 0.9 then 'product' else 'credit' end,
             case when random() < 0.1 then 'promo' when random() < 0.5 then 'product' end, ${days}, 'signed', true, now()
      returning id)
    insert into rn_invoice_lines (distributor_id, invoice_id, part_no, qty, unit_price, unit_incentive)
    select '${firm}', id, 'K' || n, 1 + ${number(9)}, random() * 90, random() * 3 from document, generate_series(1, 3) n`
  const some = `where id in (select id from rn_invoices order by random() limit 2)`
  // The history has an old call of two stores, under the names of their dealers. Only the first dealer is linked to its store.
  const stores = await backend.sql<{ id: string }>('select id from accounts')
  const dealers = stores.slice(1).map(({ id }) => ({ distributor_id: firm, dealer_name: id }))
  for (const dealer of dealers)
    await aRow(backend, 'rn_history_visits', { ...dealer, visit_date: '2026-01-10', account_id: null })
  await aRow(backend, 'rn_history_months', { ...dealers[0], account_id: stores[1]!.id, year: 2026, month: 2 })
  await atOnce(
    [
      bought,
      bought,
      bought,
      `update rn_invoice_lines set qty = ${number(9)} where id = ${any('rn_invoice_lines')}`,
      `delete from rn_invoice_lines where id = ${any('rn_invoice_lines')}`,
      `update rn_invoices set signed_on_paper = false ${some}`,
      `update rn_invoices set signed_on_paper = true ${some}`,
      `update rn_invoices set status = 'void' where id = ${any('rn_invoices')}`,
      `update rn_invoices set is_test = not is_test ${some}`,
      `update rn_invoices set doc_date = ${days} ${some}`,
      `update rn_invoices set visit_id = ${call} ${some}`,
      `update rn_invoices set account_id = ${any('accounts')} ${some}`,
      `delete from rn_invoices where id = ${any('rn_invoices')} and random() < 0.5`,
      `update rn_history_visits set visit_date = ${days} where random() < 0.5`,
      `update rn_history_visits set account_id = ${any('accounts')} where dealer_name = '${stores[2]!.id}'`,
      `update rn_history_months set account_id = ${any('accounts')}`,
    ],
    60,
  )
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: firm })
  const cleared = await backend.sql<{ id: string }>('select id from rn_invoices order by random() limit 3')
  await admin.client.rpc('rn_purge_documents', { p_ids: cleared.map(({ id }) => id) }).throwOnError()
  const elsewhere = await aTerritory(backend, firm)
  await backend.sql('update accounts set territory_id = $1 where id = $2', [elsewhere.id, stores[0]!.id])

  /** Territory, store, month, on how many calls something was bought, and for how much. A call counts in the month of the year's first document. */
  const anew = (withTest: boolean) =>
    backend.sql<{ territory_id: string; id: string; month: number; n: number; cost: number }>(
      `select territory_id, id, month, (count(distinct call) filter (where month = first))::integer as n, sum(cost)::float as cost
      from (
        select *, min(month) over (partition by id, call, month / 100) as first
        from (
          select a.territory_id, a.id, coalesce(visit_id, i.id) as call, l.cost,
                 extract(year from doc_date)::integer * 100 + extract(month from doc_date)::integer as month
          from rn_invoices i join accounts a on a.id = i.account_id
          cross join lateral (select coalesce(sum(net_amount), 0) as cost from rn_invoice_lines where invoice_id = i.id) l
          where i.kind = 'product' and i.product_kind is distinct from 'promo' and i.signed_on_paper and i.delivered_at is not null
            and i.status <> 'void' and ($1 or not i.is_test)
            and doc_date > all (
              select visit_date from rn_history_visits v
              where account_id = a.id or exists (select from rn_history_months where account_id = a.id and dealer_name = v.dealer_name))) d) d
      group by 1, 2, 3 having count(*) filter (where month = first) > 0 or sum(cost) <> 0 order by id, month`,
      [withTest],
    )
  const kept = async (p_with_test: boolean) => {
    const { data } = await admin.client.rpc('rn_report_live_months', { p_with_test })
    return (data as LiveStore[])
      .flatMap(([territory_id, id, , years]) =>
        years.flatMap(([year, calls, cost]) =>
          calls.map((n, i) => ({ territory_id, id, month: year * 100 + i + 1, n, cost: cost[i] })),
        ),
      )
      .filter(({ n, cost }) => n || cost)
      .sort((a, b) => (a.id === b.id ? a.month - b.month : a.id < b.id ? -1 : 1))
  }
  for (const withTest of [false, true]) expect(await kept(withTest)).toEqual(await anew(withTest))

  // The sums are compared after each single change. Otherwise a later change could correct what an earlier one had missed.
  for (const table of ['rn_invoices', 'rn_history_visits', 'rn_history_months'])
    await backend.sql(`delete from ${table}`)
  const [first, second, third] = stores.map(({ id }) => `'${id}'`)
  await backend.sql(`
    with document as (
      insert into rn_invoices (distributor_id, account_id, kind, doc_date, status, signed_on_paper, delivered_at)
      select '${firm}', id, 'product', day, 'signed', true, now()
      from accounts, unnest('{2026-01-20,2026-02-10,2026-02-20,2026-03-05}'::date[]) day returning id)
    insert into rn_invoice_lines (distributor_id, invoice_id, part_no, qty, unit_price)
    select '${firm}', id, part_no, 2, 10 from document, unnest('{K1,K2}'::text[]) part_no`)
  await backend.sql(
    `insert into rn_history_visits (distributor_id, dealer_name, visit_date) values ('${firm}', 'Elm', '2026-03-31')`,
  )
  let before = await kept(false)
  for (const change of [
    `update rn_invoice_lines set qty = qty + 1`,
    `delete from rn_invoice_lines where part_no = 'K2'`,
    `update rn_invoices set is_test = true where doc_date = '2026-03-05'`,
    `update rn_invoices set signed_on_paper = false where doc_date = '2026-02-20'`,
    `update rn_invoices set signed_on_paper = true`,
    `update rn_invoices set status = 'void' where doc_date = '2026-02-10'`,
    `update rn_invoices set doc_date = '2026-04-01' where doc_date = '2026-02-20'`,
    `insert into rn_history_months (distributor_id, dealer_name, account_id, year, month) values ('${firm}', 'Elm', ${second}, 2026, 3)`,
    `update rn_history_visits set visit_date = '2026-04-02'`,
    `update rn_history_months set account_id = ${third}`,
    `update rn_history_visits set account_id = ${first}`,
    `delete from rn_history_months`,
    `delete from rn_history_visits`,
    `update rn_invoices set account_id = ${first} where account_id = ${second}`,
    `delete from rn_invoices where doc_date = '2026-04-01'`,
  ]) {
    await backend.sql(change)
    const now = await kept(false)
    expect(now, change).toEqual(await anew(false))
    expect(now, change).not.toEqual(before)
    before = now
  }
  // A dealer is linked to its store while the dealer's last call is moved to another day.
  const link = `insert into rn_history_months (distributor_id, dealer_name, account_id, year, month) values ('${firm}', 'Oak', ${third}, 2026, 3)`
  await backend.sql(
    `insert into rn_history_visits (distributor_id, dealer_name, visit_date) values ('${firm}', 'Oak', '2026-01-01')`,
  )
  const client = await backend.pool.connect()
  await client.query('begin')
  await client.query(`update rn_history_visits set visit_date = '2026-12-31'`)
  const linked = backend.sql(link)
  await new Promise(resolve => setTimeout(resolve, 200))
  await client.query('commit')
  client.release()
  await linked
  expect(await kept(false)).toEqual(await anew(false))
  await backend.sql('delete from rn_history_visits')
  const all = await kept(true)
  expect(all.length).toBeGreaterThan(2)
  const { id } = all[0]!
  await aRow(backend, 'rn_account_settings', { distributor_id: firm, account_id: id, internal_kind: 'writeoff' })
  expect(await kept(true)).toEqual(all.filter(row => row.id !== id))
  expect(await backend.sql('select * from private.due_sums')).toEqual([])
})

test('what a location holds stands as its movements say, whoever moves what at once, and nobody waits for somebody who waits for them', async () => {
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: firm })
  const places = [await aVan(backend, territory), await aWarehouse(backend, firm)]
  const part = `'M' || ${number(4)}`
  const reason = `(array['count', 'purchase', 'load', 'sale', 'return'])[1 + ${number(5)}]`
  const moment = `now() - random() * interval '9 days'`
  const moveAt = ({ id }: Row, document = '(select null::uuid as id) d') => `
    insert into rn_stock_moves (distributor_id, location_id, part_no, qty, reason, occurred_at, invoice_id, product_id)
    select '${firm}', '${id}', ${part}, ${number(9)} - 4, ${reason}, ${moment}, d.id, ${any('rn_products')}
    from ${document}, generate_series(1, 1 + ${number(4)})`
  const sellAt = (van: Row) => moveAt(van, '(select id from rn_invoices order by random() limit 1 for share) d')
  const place = `(array['${places[0]!.id}', '${places[1]!.id}'])[1 + ${number(2)}]::uuid`
  const one = `where id = ${any('rn_stock_moves')}`
  await aRow(backend, 'rn_products', { distributor_id: firm, part_no: 'M0' })
  const document = `insert into rn_invoices (distributor_id, account_id, kind, doc_date) select '${firm}', ${any('accounts')}, 'product', '2026-03-02'`
  const acts = [
    document,
    document,
    `${sellAt(places[0]!)}; ${moveAt(places[0]!)}`,
    `${moveAt(places[1]!)}; ${moveAt(places[1]!)}`,
    `${moveAt(places[0]!)}; ${moveAt(places[1]!)}`,
    `perform set_config('request.jwt.claims', '{"sub": "${admin.id}"}', true), rn_purge_documents(array(select ${any('rn_invoices')}))`,
  ]
  await atOnce(acts, 40, /^taken back/)
  const sold = await backend.sql('select id from rn_stock_moves where invoice_id is not null')
  expect(sold.length).toBeGreaterThan(0)
  await atOnce(
    [
      ...acts,
      `update rn_stock_moves set qty = ${number(9)} - 4, reason = ${reason}, occurred_at = ${moment} ${one}`,
      `update rn_stock_moves set part_no = ${part}, location_id = ${place} ${one}`,
      `delete from rn_stock_moves ${one}`,
      `delete from rn_stock_moves where part_no = ${part}`,
      `update rn_products set part_no = 'M' || random() where id = ${any('rn_products')}`,
    ],
    40,
  )
  expect(await wrongStock(backend)).toEqual([])
  const { data } = await admin.client.from('rn_stock_on_hand').select('part_no').not('on_hand', 'eq', 0)
  expect(data!.length).toBeGreaterThan(0)

  await backend.sql(`delete from rn_stock_moves where part_no = 'M1'`)
  expect((await admin.client.from('rn_stock_on_hand').select('part_no').eq('part_no', 'M1')).data).toEqual([])
})

test('how many calls and documents a store has stands as they are, whoever writes them at once', async () => {
  const admin = await backend.login({ role: 'distributor_admin', distributor_id: firm })
  const one = (list: string) => `(array[${list}])[1 + ${number(list.split(',').length)}]`
  const when = `case when random() < 0.5 then now() end`
  const calls = one(`'open', 'complete'`)
  const documents = one(`'draft', 'ordered', 'issued', 'signed', 'void'`)
  const moved = (table: string) => `update ${table} set account_id = ${any('accounts')} where id = ${any(table)}`
  const changed = (table: string, values: string) =>
    `update ${table} set ${values} where id in (select id from ${table} order by random() limit 3)`
  await atOnce(
    [
      `insert into rn_visits (distributor_id, account_id, visit_date, status)
       select '${firm}', id, '2026-03-02', ${calls} from accounts`,
      `insert into rn_invoices (distributor_id, account_id, visit_id, kind, doc_date, status, ordered_at)
       select '${firm}', account_id, id, ${one(`'product', 'oem'`)}, '2026-03-02', ${documents}, ${when} from rn_visits order by random() limit 3`,
      changed('rn_visits', `status = ${calls}`),
      changed('rn_invoices', `status = ${documents}`),
      changed('rn_invoices', `ordered_at = ${when}, notes = 'again'`),
      moved('rn_visits'),
      moved('rn_invoices'),
      `delete from rn_visits where id = ${any('rn_visits')} and private.status_by_paper(id) is null`,
      `perform set_config('request.jwt.claims', '{"sub": "${admin.id}"}', true);
       perform rn_purge_documents(array(select id from rn_invoices order by random() limit 3))`,
      `update accounts set territory_id = ${any('territories')} where id = ${any('accounts')}`,
      `with gone as (select id from accounts order by random() limit 1), papers as (
         delete from rn_invoices where account_id in (table gone))
       delete from rn_visits where account_id in (table gone) and private.status_by_paper(id) is null`,
      `insert into accounts (distributor_id, territory_id, name) select '${firm}', id, gen_random_uuid() from territories`,
      `delete from accounts a where id = ${any('accounts')} and not exists (select from rn_visits where account_id = a.id)
       and not exists (select from rn_invoices where account_id = a.id)`,
    ],
    60,
  )
  const counted = `select account_id, kind, status, is_ordered, sum(n)::integer as n from rn_account_tallies
    group by 1, 2, 3, 4 having sum(n) <> 0`
  const anew = `select account_id, 'visit' as kind, status, false as is_ordered, count(*)::integer as n from rn_visits group by 1, 3
    union all
    select account_id, kind, status, ordered_at is not null, count(*)::integer from rn_invoices group by 1, 2, 3, 4`
  expect(await backend.sql(`(${counted}) except (${anew})`)).toEqual([])
  expect(await backend.sql(`(${anew}) except (${counted})`)).toEqual([])
  expect((await backend.sql(counted)).length).toBeGreaterThan(10)
})
