import { afterAll, beforeAll, expect, test } from 'vitest'
import type { LiveStore } from '../../public/history/live.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aCall, aDistributor, aDocument, aGrant, aRow, aStore, aTerritory } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

let backend: TestBackend
let mine: Row
let north: Row
let south: Row
/** A store on `north`, which the history knows as a dealer of `south`. */
let moved: Row
let admin: Login
let rep: Login
let covering: Login
let store: Login

beforeAll(async () => {
  backend = await testBackend()
  mine = await aDistributor(backend)
  north = await aTerritory(backend, mine.id, { name: '32' })
  south = await aTerritory(backend, mine.id, { name: '33' })
  moved = await aStore(backend, north, { name: 'Moved Motors' })
  await aGrant(backend, mine.id, 'warehouse_manager', 'report_all_territories')
  admin = await backend.login({ role: 'admin', distributor_id: mine.id })
  rep = await backend.login({ role: 'fieldhand', distributor_id: mine.id, territory_id: north.id })
  covering = await backend.login({ role: 'warehouse_manager', distributor_id: mine.id })
  store = await backend.login({ role: 'parts', distributor_id: mine.id, dealer_id: moved.id, territory_id: north.id })
})
afterAll(() => backend?.stop())

const versionOf = async (login: Login) => (await login.client.rpc('rn_history_version')).data

test('the history holds what the caller may read, by position and in the order of loading, and its version follows data and reach', async () => {
  expect(await versionOf(admin)).toBeNull()
  const dealer = (territory: Row, dealer_name: string, account_id: string | null = null) => ({
    distributor_id: territory.distributor_id,
    territory_code: territory.name,
    territory_id: territory.id,
    dealer_name,
    account_id,
    year: 2024,
  })
  const aMonth = (values: Row) => aRow(backend, 'rn_history_months', { month: 1, ...values })
  await aMonth({
    ...dealer(south, 'Zeta Auto'),
    month: 2,
    visits: 1,
    units: 4,
    cost: 100.5,
    cost_incentive: 120,
    segment: 'independent',
  })
  await aMonth({ ...dealer(south, 'MOVED MOTORS', moved.id), cost: -5 })
  await aMonth({ ...dealer(north, 'Alpha Auto'), manufacturer: 'Kia' })
  // What the history says about a dealer, such as its segment, is taken from the dealer's last month.
  await aMonth({ ...dealer(south, 'Zeta Auto'), month: 3, cost: 7, segment: 'dealership', dealer_group: 'Zed' })
  await aMonth(dealer(await aTerritory(backend, (await aDistributor(backend)).id), 'Foreign'))
  const sold = { product_code: 'k7-5', monthly: [1, 2], total: 3, price: 9.95 }
  await aRow(backend, 'rn_history_products', { ...dealer(south, 'MOVED MOTORS', moved.id), ...sold })

  const bought = async (login: Login) => (await login.client.rpc('rn_history_bundle', { p_part: 'vm' })).data
  const dealers = async (login: Login) => (await bought(login)).map((row: unknown[]) => row[2])
  expect((await bought(admin))[0]).toEqual([
    '33',
    south.id,
    'Zeta Auto',
    null,
    'dealership',
    null,
    'Zed',
    [202402, 202403],
    [1, null],
    [100.5, 7],
    null,
  ])
  // The dealer's store has another name by now, and belongs to another territory.
  const products = [[2024, 'k7-5', null, [1, 2], 3, 9.95, null, null]]
  const sales = [['33', north.id, 'MOVED MOTORS', moved.id, products, 'Moved Motors']]
  expect((await store.client.rpc('rn_history_bundle', { p_part: 'rv' })).data).toEqual(sales)
  expect((await covering.client.rpc('rn_history_bundle', { p_part: 'rv' })).data).toEqual(sales)
  expect(await dealers(admin)).toEqual(['Zeta Auto', 'MOVED MOTORS', 'Alpha Auto'])
  expect(await dealers(covering)).toEqual(['Zeta Auto', 'MOVED MOTORS', 'Alpha Auto'])
  expect(await dealers(rep)).toEqual(['MOVED MOTORS', 'Alpha Auto'])
  expect(await dealers(store)).toEqual(['MOVED MOTORS'])
  const months = await rep.client.from('rn_history_visit_months').select().eq('account_id', moved.id)
  expect(months.data?.map(Object.values)).toEqual([['33', 'MOVED MOTORS', moved.id, 2024, 1, null, null, -5]])
  expect(
    (await admin.client.from('rn_history_months').insert({ ...dealer(north, 'New'), month: 1 })).error,
  ).not.toBeNull()

  const first = await versionOf(rep)
  expect(await versionOf(rep)).toBe(first)
  expect(await versionOf(store)).not.toBe(first)
  // The type of account says what kind of dealer a store is, whatever its old sheets were taken for.
  const type = await aRow(backend, 'rn_account_types', { distributor_id: mine.id, name: 'Independent shop' })
  const settings = { distributor_id: mine.id, account_id: moved.id, account_type_id: type.id }
  const { id: typed } = await aRow(backend, 'rn_account_settings', settings)
  expect((await bought(rep)).map((row: unknown[]) => row[4])).toEqual(['independent', null])
  expect(await versionOf(rep)).not.toBe(first)
  await backend.sql('delete from rn_account_settings where id = $1', [typed])
  expect(await versionOf(rep)).toBe(first)

  const matched = await aStore(backend, south)
  await backend.sql('update rn_history_months set account_id = $1 where dealer_name = $2', [matched.id, 'Zeta Auto'])
  const second = await versionOf(rep)
  expect(second).not.toBe(first)
  await backend.sql('delete from accounts where id = $1', [matched.id])
  const third = await versionOf(rep)
  expect(third).not.toBe(second)
  await backend.sql('update profiles set territory_id = $1 where id = $2', [south.id, rep.id])
  expect(await versionOf(rep)).not.toBe(third)
  await backend.sql('update profiles set territory_id = $1 where id = $2', [north.id, rep.id])
  expect(await versionOf(rep)).toBe(third)

  await backend.sql(`update accounts set name = 'Moving Motors' where id = $1`, [moved.id])
  expect(await versionOf(rep)).not.toBe(third)
  expect((await bought(rep)).map((row: unknown[]) => row.at(-1))).toContain('Moving Motors')
  // When a store goes to another territory, its former rep no longer sees it.
  await backend.sql('update accounts set territory_id = $2 where id = $1', [moved.id, south.id])
  expect(await dealers(rep)).toEqual(['Alpha Auto'])
  await backend.sql('update accounts set territory_id = $2, name = $3 where id = $1', [moved.id, north.id, moved.name])
  expect(await dealers(rep)).toEqual(['MOVED MOTORS', 'Alpha Auto'])
})

test('live months count completed purchases since the last call that the history has of the store', async () => {
  const fresh = await aStore(backend, north, { name: 'Fresh Ford' })
  const inside = await aStore(backend, north, { name: 'Giveaways' })
  await aRow(backend, 'rn_account_settings', {
    distributor_id: mine.id,
    account_id: inside.id,
    internal_kind: 'writeoff',
  })
  // The call names no account; the store is found through its dealer's month rows.
  const dealer = { distributor_id: mine.id, territory_code: null, dealer_name: 'Moved' }
  await aRow(backend, 'rn_history_months', { ...dealer, account_id: moved.id, year: 2025, month: 1 })
  await aRow(backend, 'rn_history_visits', { ...dealer, visit_date: '2025-01-20' })

  const done = { kind: 'product', status: 'signed', signed_on_paper: true, delivered_at: '2025-02-01T18:00:00Z' }
  const sell = async (account: Row, doc_date: string, values: Row = {}) => {
    const paper = await aRow(backend, 'rn_invoices', {
      distributor_id: mine.id,
      account_id: account.id,
      doc_date,
      ...done,
      ...values,
    })
    const priced = { part_no: 'K7', qty: 2, unit_price: 10, unit_incentive: 1.5 }
    await aRow(backend, 'rn_invoice_lines', { distributor_id: mine.id, invoice_id: paper.id, ...priced })
    return paper
  }
  await sell(moved, '2025-01-20')
  await sell(moved, '2025-01-21')
  await sell(moved, '2025-01-31', { product_kind: 'product' })
  await sell(fresh, '2024-12-31')
  await sell(inside, '2025-02-01')
  await sell(fresh, '2024-12-01', { product_kind: 'promo' })
  await sell(fresh, '2024-12-01', { kind: 'oem' })
  await sell(fresh, '2024-12-01', { status: 'issued', delivered_at: null })
  await sell(fresh, '2024-12-01', { status: 'void', voided_at: '2024-12-02T18:00:00Z' })
  const trial = await sell(fresh, '2024-12-02')
  await backend.sql('update rn_invoices set is_test = true where id = $1', [trial.id])

  const live = async (login: Login, p_with_test = false) =>
    (await login.client.rpc('rn_report_live_months', { p_with_test })).data
  const year = (month: number, calls: number, cost: number) =>
    [calls, cost].map(figure => Array.from({ length: 12 }, (_, i) => (i === month - 1 ? figure : 0)))
  const ofMoved = [north.id, moved.id, 'Moved Motors', [[2025, ...year(1, 2, 40)]], null]
  expect(await live(rep)).toEqual([[north.id, fresh.id, 'Fresh Ford', [[2024, ...year(12, 1, 20)]], null], ofMoved])
  expect(await live(rep, true)).toEqual([
    [north.id, fresh.id, 'Fresh Ford', [[2024, ...year(12, 2, 40)]], null],
    ofMoved,
  ])
  expect(await live(store)).toEqual([ofMoved])
  expect(await live(covering)).toEqual([])
})

test('a call that several documents bill counts once a year, in the month of the first, and each costs in its own month', async () => {
  const elm = await aStore(backend, north, { name: 'Elm' })
  const call = await aCall(backend, elm, { visit_date: '2025-11-28' })
  const done = { visit_id: call.id, status: 'signed', signed_on_paper: true, delivered_at: '2026-01-02T18:00:00Z' }
  const bill = async (doc_date: string, unit_price: number) => {
    const { id: invoice_id } = await aDocument(backend, elm, { ...done, doc_date })
    await aRow(backend, 'rn_invoice_lines', { distributor_id: mine.id, invoice_id, part_no: 'K7', qty: 1, unit_price })
    return `'${invoice_id}'`
  }
  const own = await bill('2025-11-28', 10)
  await bill('2025-12-03', 5)
  await bill('2026-01-02', 2)

  /** The months in which something was bought: on how many calls, and for how much. */
  const months = async (p_with_test: boolean) => {
    const { data } = await rep.client.rpc('rn_report_live_months', { p_with_test })
    const [, , , years = []] = (data as LiveStore[]).find(([, id]) => id === elm.id) ?? []
    return years.flatMap(([year, calls, cost]) =>
      calls.flatMap((n, i) => (n || cost[i] ? `${year}-${i + 1}: ${n}, $${cost[i]}` : [])),
    )
  }
  const all = ['2025-11: 1, $10', '2025-12: 0, $5', '2026-1: 1, $2']
  const later = ['2025-12: 1, $5', '2026-1: 1, $2']
  const steps: [change: string, real: string[], withTest: string[]][] = [
    ['select', all, all],
    [`update rn_invoices set is_test = true where id = ${own}`, later, all],
    [
      `update rn_invoices set is_test = false, visit_id = null where id = ${own}`,
      ['2025-11: 1, $10', ...later],
      ['2025-11: 1, $10', ...later],
    ],
    [`update rn_invoices set visit_id = '${call.id}' where id = ${own}`, all, all],
    [`update rn_invoices set status = 'void' where id = ${own}`, later, later],
  ]
  for (const [change, real, withTest] of steps) {
    await backend.sql(change)
    expect([await months(false), await months(true)], change).toEqual([real, withTest])
  }
})

test.each([
  ['a last month with less than half the buyers of the busiest is none to compare', [10, 10, 4], 2],
  ['half is enough', [10, 10, 5], 3],
  ['of seven it takes four', [7, 3], 1],
  ['a thin month before a full one counts', [10, 1, 10], 3],
])('%s, for whoever asks', async (_, counts, last) => {
  const own = await aDistributor(backend)
  const territory = await aTerritory(backend, own.id)
  const quiet = await aStore(backend, territory)
  await backend.sql(
    `insert into rn_history_months (distributor_id, dealer_name, year, month, cost)
    select $1, 'Dealer ' || n, 2026, month, 100 from unnest($2::int[]) with ordinality c (dealers, month), generate_series(1, dealers) n`,
    [own.id, counts],
  )
  const logins = [{ role: 'admin' }, { role: 'parts', dealer_id: quiet.id, territory_id: territory.id }]
  for (const login of logins) {
    const { client } = await backend.login({ distributor_id: own.id, ...login })
    expect((await client.rpc('rn_report_full_months')).data).toEqual({ 2026: last })
  }
})

test('a year that has just begun is measured against the one before, and a store’s documents make it a buyer', async () => {
  const own = await aDistributor(backend)
  const territory = await aTerritory(backend, own.id)
  const shop = await aStore(backend, territory)
  const { client } = await backend.login({ role: 'admin', distributor_id: own.id })
  const full = async () => (await client.rpc('rn_report_full_months')).data
  expect(await full()).toEqual({})
  await backend.sql(
    `insert into rn_history_months (distributor_id, dealer_name, year, month, cost)
    select $1, 'Dealer ' || n, 2025 + (month - 1) / 12, (month - 1) % 12 + 1, 100
    from generate_series(1, 13) month, generate_series(1, case month when 13 then 1 else 4 end) n`,
    [own.id],
  )
  expect(await full()).toEqual({ 2025: 12, 2026: 0 })
  const done = { kind: 'product', status: 'signed', signed_on_paper: true, delivered_at: '2026-01-09T18:00:00Z' }
  const of = { distributor_id: own.id, account_id: shop.id }
  const paper = await aRow(backend, 'rn_invoices', { ...of, doc_date: '2026-01-09', ...done })
  const line = { distributor_id: own.id, invoice_id: paper.id, part_no: 'K7', qty: 2, unit_price: 10 }
  await aRow(backend, 'rn_invoice_lines', line)
  expect(await full()).toEqual({ 2025: 12, 2026: 1 })
})

test('the month that still runs is none to compare, nor what others are measured against', async () => {
  const own = await aDistributor(backend)
  const { client } = await backend.login({ role: 'admin', distributor_id: own.id })
  /** So many dealers bought something, `ago` months ago. */
  const bought = async (dealers: number, ago: number) => {
    const [at] = await backend.sql(
      `with month as (select private.today($1) - make_interval(months => $3) as day), new as (
        insert into rn_history_months (distributor_id, dealer_name, year, month, cost)
        select $1, 'Dealer ' || n, extract(year from day), extract(month from day), 100 from month, generate_series(1, $2::int) n)
      select extract(year from day)::int as year, extract(month from day)::int as month from month`,
      [own.id, dealers, ago],
    )
    return at!
  }
  const full = async () => (await client.rpc('rn_report_full_months')).data
  const { year } = await bought(10, 0)
  expect(await full()).toEqual({ [year]: 0 })
  const last = await bought(4, 1)
  expect(await full()).toEqual({ [year]: 0, [last.year]: last.month })
})

test('a price correction is kept once for each product and year, also without a code, by those who read the dealer’s sales', async () => {
  const product = {
    distributor_id: mine.id,
    territory_code: null,
    dealer_name: 'Codeless',
    product_code: null,
    year: 2023,
  }
  await aRow(backend, 'rn_history_products', { ...product, account_id: moved.id, product_name: 'Flush' })
  const correction = (login: Login, service_price: number) => ({
    ...product,
    service_price,
    adjusted_by: login.id,
    adjusted_at: '2026-03-04T18:00:00Z',
  })
  const save = (login: Login, row: Row) =>
    login.client
      .from('rn_history_price_adjust')
      .upsert(row, { onConflict: 'distributor_id,territory_code,dealer_name,product_code,year' })
      .select('service_price')
  expect((await save(admin, correction(admin, 90))).data).toEqual([{ service_price: 90 }])
  expect((await save(rep, correction(rep, 95))).data).toEqual([{ service_price: 95 }])
  expect((await save(rep, correction(admin, 99))).error?.message).toBe(
    'This can only be recorded under your own login.',
  )
  for (const login of [store, covering]) {
    expect((await login.client.from('rn_history_price_adjust').select('service_price')).data).toEqual([
      { service_price: 95 },
    ])
    expect((await save(login, correction(login, 1))).error?.message).toBe(
      'Your login may not correct the prices of this dealer.',
    )
  }
  const away = await backend.login({ role: 'fieldhand', distributor_id: mine.id, territory_id: south.id })
  expect((await away.client.from('rn_history_price_adjust').select()).data).toEqual([])
  expect((await save(away, correction(away, 1))).error?.message).toBe(
    'Your login may not correct the prices of this dealer.',
  )
  const cleared = await rep.client
    .from('rn_history_price_adjust')
    .delete()
    .eq('distributor_id', mine.id)
    .is('territory_code', null)
    .eq('dealer_name', 'Codeless')
    .is('product_code', null)
    .eq('year', 2023)
    .select('id')
  expect(cleared.data).toHaveLength(1)
})

test('report groups are everybody’s who works, read by the warehouse, hidden from stores', async () => {
  const group = { distributor_id: mine.id, name: 'Kia', members: ['32|Alpha Auto', '|Codeless'] }
  const made = await rep.client
    .from('rn_report_groups')
    .insert({ ...group, created_by: rep.id })
    .select()
    .single()
  expect(made.data).toMatchObject({ members: ['32|Alpha Auto', '|Codeless'], created_by: rep.id })
  const renamed = await admin.client
    .from('rn_report_groups')
    .update({ name: 'Kia stores' })
    .eq('id', made.data.id)
    .select('created_by')
  expect(renamed.data).toEqual([{ created_by: rep.id }])
  expect((await covering.client.from('rn_report_groups').select('name')).data).toEqual([{ name: 'Kia stores' }])
  expect((await covering.client.from('rn_report_groups').delete().eq('id', made.data.id).select()).data).toEqual([])
  expect((await covering.client.from('rn_report_groups').insert(group)).error?.message).toBe(
    'Your login may not change report groups.',
  )
  expect((await store.client.from('rn_report_groups').select()).data).toEqual([])
})
