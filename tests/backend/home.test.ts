import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, wrongStock } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

const week = '2026-10-02'
let backend: TestBackend
let distributor: string
let north: Row
let south: Row
let admin: Login

beforeAll(async () => {
  backend = await testBackend()
  distributor = (await aDistributor(backend)).id
  north = await aTerritory(backend, distributor)
  south = await aTerritory(backend, distributor)
  admin = await login('distributor_admin')
})
afterAll(() => backend?.stop())

const login = (role: string, person: Row = {}) => backend.login({ role, distributor_id: distributor, ...person })
const make = (table: string, values: Row) => aRow(backend, table, { distributor_id: distributor, ...values })

async function rollup(who: Login): Promise<Row> {
  const { data, error } = await who.client.rpc('rn_home_rollup', { p_week: week, p_today: '2026-09-30' })
  expect(error).toBeNull()
  return data as Row
}

test("the home page's figures arrive counted, each login's own", async () => {
  const nothing = {
    sheets: [],
    spiff_paid: 0,
    visits: [],
    invoices: [],
    twice: [],
    equipment: [],
    locs: [],
    hand: [],
    calls: [],
  }
  expect(await rollup(admin)).toEqual(nothing)

  const stores = { north: await aStore(backend, north), south: await aStore(backend, south) }
  for (const [store, territory] of [
    [stores.north, north],
    [stores.south, south],
  ] as const) {
    const at = { account_id: store.id, territory_id: territory.id }
    await make('rn_week_checkins', {
      territory_id: territory.id,
      week_ending: week,
      submitted_at: territory === north ? '2026-10-02T20:00Z' : null,
    })
    await make('rn_week_checkins', { territory_id: territory.id, week_ending: '2026-09-25' })
    for (const status of ['open', 'complete', 'open'])
      await make('rn_visits', { ...at, visit_date: week, status, source: 'app' })
    for (const status of ['draft', 'draft', 'void']) {
      await make('rn_invoices', { ...at, kind: 'product', doc_date: week, status, document_no: randomUUID() })
    }
    for (const values of [
      { cost: 100 },
      { cost: 50.5 },
      { cost: null },
      { cost: 7, removed_on: week },
      { ownership: 'owned', cost: 900 },
    ]) {
      await make('rn_account_equipment', { ...at, part_no: 'M1', ...values })
    }
    const run = await make('rn_spiff_runs', { account_id: store.id, run_date: week, week_ending: week })
    const late = await make('rn_spiff_runs', { account_id: store.id, run_date: week, week_ending: '2026-10-09' })
    for (const [run_id, method, paid] of [
      [run.id, 'card', 20],
      [run.id, null, 5],
      [run.id, 'cash', 300],
      [late.id, 'card', 1000],
    ]) {
      await make('rn_spiff_lines', { run_id, account_id: store.id, payee_name: 'Sam', method, paid })
    }
    const van = await make('rn_stock_locations', {
      territory_id: territory.id,
      kind: 'territory',
      name: territory.name,
    })
    for (const [part_no, qty] of [
      ['A', 3],
      ['A', -1],
      ['B', -2],
      ['C', 1],
      ['C', -1],
    ]) {
      await make('rn_stock_moves', { location_id: van.id, part_no, qty, reason: 'count' })
    }
    for (const [planned_on, status] of [
      ['2026-09-28', 'planned'],
      ['2026-09-29', 'done'],
      ['2026-09-30', 'planned'],
      ['2026-10-01', 'skipped'],
    ]) {
      await make('rn_planned_calls', { ...at, planned_on, status })
    }
  }
  const of = (territory: Row, store: Row, sheet: boolean) => ({
    sheets: [{ territory_id: territory.id, submitted: sheet }],
    visits: [{ account_id: store.id, n: 3, open: 2 }],
    invoices: [
      { account_id: store.id, status: 'draft', n: 2 },
      { account_id: store.id, status: 'void', n: 1 },
    ],
    equipment: [{ territory_id: territory.id, account_id: store.id, machines: 3, cost: 150.5, returned: 1 }],
    calls: [{ territory_id: territory.id, planned: 2, called: 1, overdue: 1 }],
  })
  const here = of(north, stores.north, true)
  const there = of(south, stores.south, false)
  const all = await rollup(admin)
  for (const key of Object.keys(here) as (keyof typeof here)[]) {
    expect(all[key]).toHaveLength(here[key].length * 2)
    expect(all[key]).toEqual(expect.arrayContaining([...here[key], ...there[key]]))
  }
  expect(all.spiff_paid).toBe(50)
  expect(all.locs).toContainEqual({
    id: expect.any(String),
    territory_id: north.id,
    kind: 'territory',
    name: north.name,
    active: true,
  })
  expect(all.locs).toHaveLength(2)
  expect(all.hand).toEqual(expect.arrayContaining(all.locs.map(({ id }: Row) => ({ location_id: id, parts: 1 }))))

  const rep = await rollup(await login('fieldhand', { territory_id: north.id }))
  expect(rep).toMatchObject({ spiff_paid: 25, visits: here.visits, equipment: here.equipment, calls: here.calls })
  expect(rep.hand).toHaveLength(1)
  expect(
    await rollup(await backend.login({ role: 'admin', distributor_id: (await aDistributor(backend)).id })),
  ).toEqual(nothing)
})

test('a van stays at what was counted there when an earlier sale is cleared', async () => {
  const store = await aStore(backend, north)
  const territory = await aTerritory(backend, distributor)
  const van = await make('rn_stock_locations', { kind: 'territory', territory_id: territory.id, name: 'Van' })
  await make('rn_products', { part_no: 'K7-5', part_short: 'K7' })
  const move = (occurred_at: string, part_no: string, qty: number, values: Row) =>
    make('rn_stock_moves', { location_id: van.id, occurred_at, part_no, qty, ...values })
  const sale = await make('rn_invoices', { account_id: store.id, kind: 'product', doc_date: week, status: 'signed' })
  await move('2026-03-01', 'K7-5', 10, { reason: 'purchase' })
  await move('2026-03-02', 'K7', -4, { reason: 'sale', invoice_id: sale.id })
  // The count has found the 4 pieces of the sale, because they never left the van.
  const found = await move('2026-03-03', 'K7-5', 4, { reason: 'count', counted: 10, expected: 6 })
  await move('2026-03-04', 'K7-5', -1, { reason: 'sale' })
  expect((await admin.client.rpc('rn_purge_documents', { p_ids: [sale.id] })).data).toBe(1)
  expect(
    await backend.sql('select sum(qty)::float as hand from rn_stock_moves where location_id = $1', [van.id]),
  ).toEqual([{ hand: 9 }])
  expect(
    await backend.sql('select qty::float, counted::float, expected::float from rn_stock_moves where id = $1', [
      found.id,
    ]),
  ).toEqual([{ qty: 0, counted: 10, expected: 10 }])
  expect(await wrongStock(backend)).toEqual([])
})

test('clearing test data takes documents together with the stock they moved', async () => {
  const store = await aStore(backend, north)
  const van = await make('rn_stock_locations', { kind: 'warehouse', name: 'Main' })
  const paper = async (status: string) => {
    const document = await make('rn_invoices', {
      account_id: store.id,
      kind: 'product',
      doc_date: week,
      status,
      document_no: randomUUID(),
    })
    await make('rn_invoice_lines', { invoice_id: document.id, part_no: 'A', qty: 2 })
    await make('rn_stock_moves', {
      location_id: van.id,
      part_no: 'A',
      qty: -2,
      reason: 'sale',
      invoice_id: document.id,
    })
    return document.id as string
  }
  const signed = await paper('signed')
  const draft = await paper('draft')
  const kept = await paper('issued')
  const stranger = await backend.login({ role: 'admin', distributor_id: (await aDistributor(backend)).id })
  const purge = async (who: Login, ids: string[]) => {
    const { data, error } = await who.client.rpc('rn_purge_documents', { p_ids: ids })
    return error?.message ?? data
  }
  expect(await purge(await login('fieldhand', { territory_id: north.id }), [signed])).toBe(
    'Clearing test data is a distributor admin job.',
  )
  expect(await purge(stranger, [signed])).toBe(0)
  expect((await admin.client.rpc('rn_purge_documents', { p_ids: [signed, draft], p_signed: 0 })).error?.message).toBe(
    'Somebody has signed one of these documents meanwhile.',
  )
  expect(await purge(admin, [signed, draft, randomUUID()])).toBe(2)
  expect(await backend.sql('select id from rn_invoices where account_id = $1', [store.id])).toEqual([{ id: kept }])
  expect(await backend.sql('select invoice_id from rn_stock_moves where location_id = $1', [van.id])).toEqual([
    { invoice_id: kept },
  ])
})
