// The demonstration distributor, looked at as somebody would who runs one.
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { parseContains, type Component } from '../../public/session/parts/kits.ts'
import { testBackend, type TestBackend } from './kit.ts'

let backend: TestBackend
beforeAll(async () => {
  backend = await testBackend({ seeded: true })
})
afterAll(() => backend.stop())

const marsh = '00000000-0000-4000-8000-000000000001'
const neighbour = '00000000-0000-4000-8000-000000000002'

// Each query finds what must not be there.
const faults: Record<string, string> = {
  'a call whose documents bill something else than it ordered': `
    select v.account_name, v.visit_date, o.ordered, b.billed
    from rn_visits v
    join (select visit_id, sum(coalesce(delivered, ordered)) as ordered from rn_visit_lines group by visit_id) o on o.visit_id = v.id
    join (select i.visit_id, sum(l.qty) as billed from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
          where i.status <> 'void' group by i.visit_id) b on b.visit_id = v.id
    where o.ordered <> b.billed`,
  'a line without a price': `select part_no from rn_invoice_lines where unit_price is null and not oem`,
  'a signed document without ink': `
    select document_no from rn_invoices
    where status = 'signed' and (signature is null and not signed_on_paper or signed_at is null or received_by is null)`,
  'a document paid on the spot for more or less than it comes to': `
    select document_no, invoice_total, paid from rn_invoice_summary
    join (select invoice_id, sum(amount) as paid from rn_payments group by invoice_id) p on invoice_id = id
    where paid <> invoice_total`,
  'a call that its paper contradicts': `
    select account_name, visit_date, status from rn_visits where status <> private.status_by_paper(id)`,
  'a gap in the document numbers': `
    select document_no from (select document_no, row_number() over (order by document_no) as nth from rn_invoices where distributor_id = '${marsh}') n
    where document_no <> 'MS-' || lpad(nth::text, 6, '0')`,
  'a part counted or ordered that its store does not carry': `
    select v.account_name, l.part_no from rn_visit_lines l
    join rn_visits v on v.id = l.visit_id
    join rn_products p on p.id = l.product_id and p.kind = 'product' and not p.special_order
    where v.account_name not like '% Throw-away'
      and not exists (select from rn_account_products s where s.account_id = v.account_id and s.part_no = l.part_no)`,
  'a shelf from which less than nothing was sold': `
    select s.* from private.count_spans(array(select id from accounts where distributor_id = '${marsh}')) s
    where visit_id is not null and (sold < 0 or counted < 0)`,
  'a van or warehouse that ever held less than nothing': `
    select * from (select location_id, part_no, sum(qty) over (partition by location_id, part_no order by occurred_at) as held from rn_stock_moves) h
    where held < 0`,
  'a document that took something else off its van than it bills': `
    select document_no, lines, moved from rn_invoices i
    join rn_stock_locations v on v.territory_id = i.territory_id
    cross join lateral (select sum(qty) as lines from rn_invoice_lines where invoice_id = i.id) l
    cross join lateral (select coalesce(sum(qty), 0) as moved from rn_stock_moves where invoice_id = i.id) m
    where i.kind <> 'oem' and i.doc_date >= (select min(doc_date) from rn_stock_docs where kind = 'count' and distributor_id = i.distributor_id)
      and moved <> case when status = 'void' or status = 'draft' or ordered_at is not null then 0 else -lines end`,
  'a store whose people were paid more than its documents brought in': `
    select a.name, earned, paid from accounts a
    cross join lateral (select sum(s.incentive_total) as earned from rn_invoice_summary s join rn_invoices i using (id)
                        where s.account_id = a.id and s.status in ('ordered', 'issued', 'signed') and i.spiff_paid_outside_at is null) e
    cross join lateral (select sum(l.paid) as paid from rn_spiff_lines l where l.account_id = a.id and l.method <> 'cash' and l.funded_by = 'account') p
    where paid > earned`,
  // If such a call were missing, opening the calendar would write it.
  'a call of a series that is not on the calendar': `
    select a.name, due::date from accounts a
    join rn_account_settings s on s.account_id = a.id and s.call_frequency_weeks > 0
    cross join lateral private.today(a.distributor_id) today
    cross join lateral generate_series(s.call_anchor, today + 84, s.call_frequency_weeks * interval '7 days') due
    where a.archived_at is null and due >= today
      and not exists (select from rn_planned_calls c where c.account_id = a.id and c.rule_date = due::date)`,
}
test.each(Object.entries(faults))('there is never %s', async (_, query) => {
  expect(await backend.sql(`${query} limit 5`)).toEqual([])
})

test('nothing but plans lies ahead, and every week ends on a Friday', async () => {
  const plans = [
    'planned_on',
    'rule_date',
    'call_anchor',
    'from_date',
    'to_date',
    'repeat_until',
    'day',
    'needed_by',
    'effective_from',
    'first_week_ending',
  ]
  const columns = await backend.sql<{ table_name: string; column_name: string; data_type: string }>(`
    select table_name, column_name, data_type from information_schema.columns join information_schema.tables using (table_schema, table_name)
    where table_schema = 'public' and table_type = 'BASE TABLE' and data_type in ('date', 'timestamp with time zone')`)
  const wrong: string[] = []
  for (const { table_name: table, column_name: column, data_type: type } of columns) {
    const bad =
      column === 'week_ending'
        ? `extract(dow from ${column}) <> 5 or ${column} > private.today('${marsh}') + 6`
        : plans.includes(column)
          ? 'false'
          : type === 'date'
            ? `${column} > private.today('${marsh}')`
            : `${column} > now()`
    const [{ n }] = (await backend.sql(`select count(*)::integer as n from ${table} where ${bad}`)) as [{ n: number }]
    if (n) wrong.push(`${table}.${column}: ${n}`)
  }
  expect(wrong).toEqual([])
})

test('kits hold what an import of the exported workbook would put into them', async () => {
  const kits = await backend.sql<{ part_no: string; description: string; contains_raw: string; parts: Component[] }>(`
    select part_no, description, contains_raw, (select json_agg(json_build_object('part', component_part_no, 'qty', qty, 'pos', position) order by position)
      from rn_product_components where parent_id = p.id) as parts
    from rn_products p where is_kit`)
  expect(kits.length).toBeGreaterThan(0)
  for (const { part_no, description, contains_raw, parts } of kits)
    expect(parseContains(contains_raw, description, part_no)).toEqual(parts)
})

describe('everybody finds something to do', () => {
  const work: [string, string, string, Record<string, unknown>][] = [
    ['ann', 'requests to decide', 'rn_open_requests', {}],
    ['sam', 'time off to decide', 'rn_open_requests', { kind: 'time_off' }],
    ['gil', 'loads to pull', 'rn_pull_queue', { status: 'draft' }],
    ['dee', 'deliveries', 'rn_delivery_queue', { status: 'ordered' }],
    ['pat', 'signed invoices', 'rn_invoices', { status: 'signed' }],
    ['bea', 'signed invoices', 'rn_invoices', { status: 'signed' }],
    ['cal', 'signed invoices', 'rn_invoices', { status: 'signed' }],
    ['ida', 'requests to decide', 'rn_open_requests', {}],
    ['max', 'requests to decide', 'rn_open_requests', {}],
  ]
  test.each(work)('%s has %s', async (name, _, table, match) => {
    const { client } = await backend.person(name)
    const { data, error } = await client.from(table).select('*').match(match).limit(1)
    expect(error).toBeNull()
    expect(data).toHaveLength(1)
  })
})

test('the week is under way on every weekday alike', async () => {
  const { client } = await backend.person('rae')
  const [{ today }] = (await backend.sql(`select private.today('${marsh}')::text as today`)) as [{ today: string }]
  const due = await client
    .from('rn_planned_calls')
    .select('planned_on, accounts!inner(name)')
    .eq('status', 'planned')
    .lte('planned_on', today)
  const stores = (due.data as unknown as { planned_on: string; accounts: { name: string } }[])
    .map(call => `${call.accounts.name} ${call.planned_on === today ? 'today' : 'missed'}`)
    .sort()
  expect(stores).toEqual(['Alder Ford today', 'Birch Auto today', 'Cedar Kia missed', 'Milk Creek Garage today'])
  const open = await client.from('rn_visits').select('account_name').eq('status', 'open').eq('visit_date', today)
  expect(open.data).toEqual([{ account_name: 'Sorrel Nissan' }])
})

test('neither distributor sees a row of the other', async () => {
  const tables = await backend.sql<{ name: string }>(`
    select c.relname as name from pg_class c join pg_attribute a on a.attrelid = c.oid and a.attname = 'distributor_id'
    where c.relnamespace = 'public'::regnamespace and c.relkind in ('r', 'v')
      and has_table_privilege('authenticated', c.oid, 'select') order by 1`)
  expect(tables.length).toBeGreaterThan(40)
  const seen: string[] = []
  for (const name of ['ann', 'ida', 'rae', 'gil', 'pat', 'vera']) {
    const { client } = await backend.person(name)
    const other = name === 'vera' ? marsh : neighbour
    for (const table of tables) {
      const { data } = await client.from(table.name).select('distributor_id').eq('distributor_id', other).limit(1)
      if (data?.length !== 0) seen.push(`${name}: ${table.name}`)
    }
  }
  expect(seen).toEqual([])
})
