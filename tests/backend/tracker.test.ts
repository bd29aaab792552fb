import { afterAll, beforeAll, expect, test } from 'vitest'
import { rnAddDays } from '../../public/session/dates/dates.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

const notYours = "This territory's figures are not yours to change."
const noQuotas = 'Your login may not set quotas.'

let backend: TestBackend
let distributor: string
let north: Row
let south: Row
let admin: Login
let manager: Login
let rep: Login

beforeAll(async () => {
  backend = await testBackend()
  distributor = (await aDistributor(backend)).id
  await aGrant(backend, distributor, 'sales_manager', 'set_quotas')
  await aGrant(backend, distributor, 'distributor_admin', 'set_quotas')
  north = await aTerritory(backend, distributor)
  south = await aTerritory(backend, distributor)
  admin = await login('distributor_admin')
  manager = await login('sales_manager', { territory_id: north.id })
  rep = await login('fieldhand', { territory_id: north.id })
})
afterAll(() => backend?.stop())

const make = (table: string, values: Row) => aRow(backend, table, { distributor_id: distributor, ...values })
const login = (role: string, person: Row = {}) => backend.login({ role, distributor_id: distributor, ...person })
const plan = (territory: Row, values: Row = {}) => ({
  distributor_id: distributor,
  territory_id: territory.id,
  fiscal_year: 2027,
  first_week_ending: rnAddDays('2026-11-06', 364 * (Number(values.fiscal_year ?? 2027) - 2027)),
  ...values,
})
const week = (territory: Row, values: Row = {}) => ({
  distributor_id: distributor,
  territory_id: territory.id,
  week_ending: '2026-11-06',
  source: 'typed',
  ...values,
})

test('quotas are set by who may, for territories in reach, once a year', async () => {
  const enter = async (who: Login, row: Row) => (await who.client.from('rn_sales_plans').insert(row)).error?.message
  expect(await enter(rep, plan(north))).toBe(noQuotas)
  expect(await enter(await login('admin'), plan(south))).toBeUndefined()
  expect(await enter(manager, plan(south, { fiscal_year: 2028 }))).toBe(notYours)
  expect(await enter(await login('warehouse_manager'), plan(north))).toBe(notYours)
  expect(await enter(manager, plan(north))).toBeUndefined()
  expect(await enter(admin, plan(north))).toMatch(/duplicate/)
  await backend.sql(`delete from rn_role_capabilities where role = 'distributor_admin'`)
  expect(await enter(admin, plan(north, { fiscal_year: 2028 }))).toBe(noQuotas)
  await aGrant(backend, distributor, 'distributor_admin', 'set_quotas')

  const change = async (who: Login, territory: Row) => {
    const { data, error } = await who.client
      .from('rn_sales_plans')
      .update({ quota: 900000 })
      .eq('territory_id', territory.id)
      .select('quota')
    return error?.message ?? data
  }
  expect(await change(manager, north)).toEqual([{ quota: 900000 }])
  expect(await change(manager, south)).toBe(notYours)
  expect(await change(rep, north)).toBe(noQuotas)
  expect(await change(rep, south)).toEqual([])

  const seen = async (who: Login) => (await who.client.from('rn_sales_plans').select('id')).data!.length
  const elsewhere = await backend.login({ role: 'admin', distributor_id: (await aDistributor(backend)).id })
  const readers: [string, Login, number][] = [
    ['admin', admin, 2],
    ['manager', manager, 2],
    ['rep', rep, 1],
    ['driver', await login('driver'), 0],
    ['store', await login('manager', { dealer_id: (await aStore(backend, north)).id }), 0],
    ['another distributor', elsewhere, 0],
  ]
  for (const [who, one, plans] of readers) expect([who, await seen(one)]).toEqual([who, plans])
})

test('each week belongs to one year: one that overlaps its neighbour, or leaves a gap, is refused', async () => {
  const territory = await aTerritory(backend, distributor)
  const plans = () => admin.client.from('rn_sales_plans')
  const enter = async (fiscal_year: number, values: Row = {}) =>
    (await plans().insert(plan(territory, { fiscal_year, ...values }))).error?.message
  const apart = (ends: string, begins: string) =>
    `Fiscal 2026 ends with the week ending ${ends}, and fiscal 2027 begins with the one ending ${begins}. Each week belongs to one year.`
  expect(await enter(2026)).toBeUndefined()
  expect(await enter(2027, { first_week_ending: '2026-10-30' })).toBe(apart('10/30/2026', '10/30/2026'))
  expect(await enter(2027, { first_week_ending: '2026-11-13' })).toBe(apart('10/30/2026', '11/13/2026'))
  // The distributor's weeks end on Thursdays by then, so the two years still meet.
  expect(await enter(2027, { first_week_ending: '2026-11-05' })).toBeUndefined()
  const change = async (weeks: number) =>
    (await plans().update({ weeks }).eq('territory_id', territory.id).eq('fiscal_year', 2026).select('id')).error
      ?.message
  expect(await change(53)).toBe(apart('11/06/2026', '11/05/2026'))
  expect(await change(51)).toBe(apart('10/23/2026', '11/05/2026'))
  const both = [
    { key: { territory_id: territory.id, fiscal_year: 2026 }, changes: { weeks: 53 }, seen: [{ weeks: 52 }] },
    {
      key: { territory_id: territory.id, fiscal_year: 2027 },
      changes: { first_week_ending: '2026-11-13' },
      seen: [{ first_week_ending: '2026-11-05' }],
    },
  ]
  const saved = await admin.client.rpc('rn_rows_save', { p_table: 'rn_sales_plans', p_rows: both })
  expect([saved.error, (saved.data as { rows: Row[] }).rows.length]).toEqual([null, 2])
})

test("only a distributor admin moves what a year pays; everybody else's new year starts with the distributor's rates", async () => {
  const territory = await aTerritory(backend, distributor)
  await make('role_assignments', {
    person_id: manager.id,
    role: 'sales_manager',
    scope_kind: 'territory',
    scope_id: territory.id,
  })
  const terms = {
    q_weights: [0.1, 0.2, 0.3, 0.4],
    q_bonus_rate: 0.4,
    annual_bonus_rate: 0.4,
    additional_bonus_rate: 0.4,
    oem_q_bonus_rate: 0.4,
    oem_year_reward: 'a boat',
  }
  const builtIn = {
    q_bonus_rate: 0.02,
    annual_bonus_rate: 0.005,
    additional_bonus_rate: 0.015,
    oem_q_bonus_rate: 0.005,
    oem_year_reward: null,
  }
  const enter = async (who: Login, values: Row) =>
    (await who.client.from('rn_sales_plans').insert(plan(territory, values)).select().single()).data

  expect(await enter(manager, { fiscal_year: 2025, ...terms })).toMatchObject({
    ...builtIn,
    q_weights: terms.q_weights,
  })
  expect(await enter(admin, { fiscal_year: 2026 })).toMatchObject({ ...builtIn, q_weights: [0.22, 0.26, 0.26, 0.26] })
  await make('rn_distributor_settings', {
    quota_q_bonus_rate: 0.03,
    quota_annual_rate: null,
    quota_oem_reward: 'a trip',
  })
  const entered = await enter(manager, { fiscal_year: 2027, ...terms })
  const started = { ...builtIn, q_weights: terms.q_weights, q_bonus_rate: 0.03, oem_year_reward: 'a trip' }
  expect(entered).toMatchObject(started)

  const change = async (who: Login, values: Row) =>
    (await who.client.from('rn_sales_plans').update(values).eq('id', entered.id).select()).data
  const others = { ...terms, q_weights: [0.25, 0.25, 0.25, 0.25], quota: 5 }
  expect(await change(manager, others)).toMatchObject([{ ...started, quota: 5 }])
  expect(await change(await login('super_admin'), others)).toMatchObject([{ ...started, quota: 5 }])
  expect(await change(admin, others)).toMatchObject([others])
  for (const q_weights of [
    [1, 1, 1, 1],
    [null, 0.5, 0.3, 0.2],
    ['NaN', 0, 0, 0],
  ])
    expect(await change(admin, { q_weights }), String(q_weights)).toBeNull()
})

test("typing one of a week's figures leaves the other", async () => {
  const save = async (who: Login, rows: Row | Row[]) => {
    const { data, error } = await who.client
      .from('rn_sales_weeks')
      .upsert(rows, { onConflict: 'territory_id,week_ending' })
      .select()
    return error?.message ?? data
  }
  const imported = { sales: 1200.5, oem_sales: 80, source: 'import' }
  expect(await save(rep, week(north, imported))).toMatchObject([imported])
  expect(await save(rep, week(north, { sales: -40 }))).toMatchObject([
    { sales: -40, oem_sales: 80, source: 'typed', from_workbook: true },
  ])
  expect(await save(rep, [week(north), week(north)])).toMatch(/second time/)
  // A figure that somebody has typed isn't replaced by a workbook's. A week without any figure is deleted.
  expect(await save(rep, week(north, imported))).toEqual([])
  const blank = week(north, { week_ending: '2026-11-13', sales: null })
  await save(rep, { ...blank, sales: 5 })
  await save(rep, blank)
  expect(await backend.sql(`select week_ending from rn_sales_weeks where territory_id = $1`, [north.id])).toHaveLength(
    1,
  )
  expect(await save(rep, week(south, { sales: 1 }))).toBe(notYours)
  await save(admin, week(south, { sales: 7 }))
  expect(await save(manager, week(south, { sales: 1 }))).toBe(notYours)
  // Managers can read everybody's figures, but can't move them to their own territory.
  for (const table of ['rn_sales_weeks', 'rn_sales_plans']) {
    const taken = manager.client.from(table).update({ territory_id: north.id }).eq('territory_id', south.id)
    expect([table, (await taken.select()).error?.message]).toEqual([table, notYours])
  }

  const remove = async (who: Login, territory: Row) =>
    (await who.client.from('rn_sales_weeks').delete().eq('territory_id', territory.id).select('sales')).data
  expect(await remove(manager, south)).toEqual([])
  expect(await remove(rep, north)).toEqual([{ sales: -40 }])
})

test('what sold off the shelves is told from what was put on them', async () => {
  const product = await make('rn_products', { part_no: 'K7-5', part_short: 'K7' })
  const list = await make('rn_price_lists', { name: 'Standard' })
  await make('rn_price_list_items', {
    price_list_id: list.id,
    product_id: product.id,
    effective_from: '1900-01-01',
    price: 10,
  })
  const store = await aStore(backend, north)
  const sister = await aStore(backend, south)
  const own = await aStore(backend, north)
  for (const { id } of [store, sister, own]) {
    const internal_kind = id === own.id ? 'writeoff' : null
    await make('rn_account_settings', { account_id: id, price_list_id: list.id, markup: 0.5, internal_kind })
    const call = async (visit_date: string, lines: Row[]) => {
      const visit = await make('rn_visits', { account_id: id, visit_date })
      for (const line of lines) await make('rn_visit_lines', { visit_id: visit.id, ...line })
    }
    await call('2025-12-01', [{ part_no: 'K7-5', counted: 99 }])
    await call('2026-01-05', [
      { part_no: '0K7', counted: 10, ordered: 5 },
      { part_no: '012', counted: 4 },
    ])
    await call('2026-02-02', [{ part_no: 'K7-5', ordered: 9, delivered: 3 }])
    await call('2026-03-02', [
      { part_no: 'K7', counted: 8, ordered: 4 },
      { part_no: '12', counted: 1 },
      { part_no: 'Z9', counted: 1 },
    ])
  }
  const drum = { size_gallons: 16, qts_per_service: 2, labor_price: 20 }
  await make('rn_account_products', { account_id: store.id, part_no: 'k7', product_id: product.id, ...drum })

  const sold = async (who: Login, p_accounts: string[] | null, p_year = 2026) => {
    const { data, error } = await who.client.rpc('rn_sold_vs_restocked_json', { p_year, p_accounts })
    expect(error).toBeNull()
    return (data as Row[]).toSorted((a, b) => a.part.localeCompare(b.part) || a.shelves - b.shelves)
  }
  const there = { territory_id: north.id, shelves: 1 }
  const here = [
    { ...there, part: '12', sold: 3, restocked: 0, revenue: null, unpriced: 1 },
    { ...there, part: 'K7-5', sold: 10, restocked: 8, revenue: 10 * 32 * 20.46875, unpriced: 0 },
  ]
  expect(await sold(rep, null)).toEqual(here)
  expect(await sold(admin, [store.id])).toEqual(here)
  expect(new Set((await sold(admin, null)).map(row => row.territory_id))).toEqual(new Set([north.id, south.id]))
  // Both shelves of a territory, one of them without a price.
  expect(await sold(admin, [store.id, own.id])).toMatchObject([
    { part: '12', sold: 6, shelves: 2, unpriced: 2 },
    { part: 'K7-5', sold: 20, restocked: 16, revenue: here[1]!.revenue, shelves: 2, unpriced: 1 },
  ])
  expect(await sold(rep, [sister.id])).toEqual([])
  expect(await sold(admin, null, 2024)).toEqual([])
})
