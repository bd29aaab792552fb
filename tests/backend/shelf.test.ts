import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory } from './make.ts'

let backend: TestBackend
let distributor_id: string
let territory: Awaited<ReturnType<typeof aTerritory>>
let list: Awaited<ReturnType<typeof aRow>>
let store: Awaited<ReturnType<typeof aStore>>
let rep: Login

beforeAll(async () => {
  backend = await testBackend()
  distributor_id = (await aDistributor(backend)).id
  territory = await aTerritory(backend, distributor_id)
  store = await aStore(backend, territory)
  list = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'List' })
  await aRow(backend, 'rn_account_settings', {
    distributor_id,
    account_id: store.id,
    price_list_id: list.id,
    labor_rate: 120,
    markup: 0.67,
  })
  rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
})
afterAll(() => backend?.stop())

async function aPricedProduct(part_no: string, price: number) {
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no })
  await aRow(backend, 'rn_price_list_items', {
    price_list_id: list.id,
    product_id: product.id,
    effective_from: '1900-01-01',
    price,
  })
  return product
}
const lines = () => rep.client.from('rn_account_products')
const aLine = (part_no: string, values = {}) => ({
  id: randomUUID(),
  distributor_id,
  account_id: store.id,
  part_no,
  ...values,
})

test('a line is priced from its container, its incentives, its labor and what somebody decided on it', async () => {
  const drum = (await aPricedProduct('DRUM', 640)).id
  const bottle = (await aPricedProduct('BOTTLE', 25.25)).id
  const service = {
    size_gallons: 16,
    qts_per_service: 2,
    advisor_incentive: 2.5,
    tech_incentive: 2.5,
    labor_time: 0.5,
    additional_parts: 3,
  }
  const cases = {
    'as calculated': [
      { product_id: drum, ...service },
      {
        services_per_container: 32,
        incentive_per_container: 160,
        incentive_per_service: 5,
        cost_per_service: 20,
        cost_with_incentives: 25,
        container_cost_with_incentives: 800,
        retail_parts: 41.75,
        markup_in_force: 0.67,
        labor_charge: 60,
        labor_rate_in_force: 120,
        total_service: 104.75,
      },
    ],
    'incentive decided': [
      { product_id: drum, ...service, container_incentive: 150 },
      {
        incentive_per_service: 4.6875,
        cost_with_incentives: 24.6875,
        container_cost_with_incentives: 790,
        retail_parts: 41.228125,
      },
    ],
    'no incentive decided': [
      { product_id: drum, ...service, container_incentive: 0 },
      { incentive_per_container: 0, cost_with_incentives: 20 },
    ],
    'retail decided': [
      { product_id: drum, ...service, retail_price: 50 },
      { retail_parts: 50, markup_in_force: 1, total_service: 113 },
    ],
    'markup and labor decided': [
      { product_id: drum, ...service, markup: 0, labor_price: 0 },
      { retail_parts: 25, markup_in_force: 0, labor_charge: 0, labor_rate_in_force: 0, total_service: 28 },
    ],
    'several bottles a service': [
      { product_id: bottle, size_gallons: 0.25, qts_per_service: 4, advisor_incentive: 5 },
      {
        services_per_container: 0.25,
        incentive_per_container: 1.25,
        incentive_per_service: 5,
        cost_per_service: 101,
        cost_with_incentives: 106,
        container_cost_with_incentives: 26.5,
      },
    ],
    'half a cent up': [
      { size_gallons: 1.25, qts_per_service: 6, advisor_incentive: 5.01 },
      { incentive_per_container: 4.18 },
    ],
    'without a price': [
      { advisor_incentive: 5, labor_time: 0.5, additional_parts: 3, retail_price: 99 },
      {
        container_cost: null,
        incentive_per_container: 5,
        retail_parts: null,
        markup_in_force: null,
        total_service: 63,
      },
    ],
    'a bare product': [
      { product_id: bottle },
      { container_cost: 25.25, incentive_per_container: null, labor_charge: null, total_service: 42.1675 },
    ],
    'nothing at all': [{}, { container_cost: null, total_service: null }],
  } as const
  for (const [name, [values]] of Object.entries(cases)) await aRow(backend, 'rn_account_products', aLine(name, values))
  await aRow(backend, 'rn_account_products', aLine('put away', { active: false }))

  const { data } = await rep.client.from('rn_account_pricing').select('*').eq('account_id', store.id)
  const priced = Object.fromEntries(data!.map(row => [row.part_no, row]))
  expect(priced).toMatchObject(Object.fromEntries(Object.entries(cases).map(([name, [, figures]]) => [name, figures])))
  expect(priced).not.toHaveProperty('put away')
})

test('markup follows the store, then the distributor, then 0.67; a list that is not carried shows no price', async () => {
  const { id: product_id } = await aPricedProduct('FOLLOWS', 100)
  const bare = await aStore(backend, territory)
  await aRow(backend, 'rn_account_products', aLine('FOLLOWS', { product_id, account_id: bare.id }))
  const priced = async () =>
    (await rep.client.from('rn_account_pricing').select('container_cost, retail_parts').eq('account_id', bare.id))
      .data![0]
  expect(await priced()).toEqual({ container_cost: null, retail_parts: null })
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: bare.id, price_list_id: list.id })
  expect(await priced()).toEqual({ container_cost: 100, retail_parts: 167 })
  await aRow(backend, 'rn_distributor_settings', { distributor_id, default_markup: 0.5 })
  expect(await priced()).toEqual({ container_cost: 100, retail_parts: 150 })
  await backend.sql('update rn_account_settings set markup = 0 where account_id = $1', [bare.id])
  expect(await priced()).toEqual({ container_cost: 100, retail_parts: 100 })

  const other = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'Carried' })
  const carried = await aRow(backend, 'rn_territory_price_lists', {
    distributor_id,
    territory_id: territory.id,
    price_list_id: other.id,
  })
  expect(await priced()).toEqual({ container_cost: null, retail_parts: null })
  await backend.sql('delete from rn_territory_price_lists where id = $1', [carried.id])
})

test('while incentive changes wait for approval, a whole shelf is saved but for the incentives', async () => {
  const [first, second, added] = [aLine('H1'), aLine('H2'), aLine('H3')]
  const save = async (par: number, incentive: number | null, shelf: object[]) => {
    const { data } = await lines()
      .upsert(shelf.map(line => ({ ...line, par, advisor_incentive: incentive, tech_incentive: 1 })))
      .select('part_no, par, advisor_incentive')
    return data!.map(row => Object.values(row))
  }
  await save(1, 2, [first, second])
  expect(await save(1, null, [second])).toEqual([['H2', 1, null]])
  await backend.sql(
    `insert into rn_distributor_settings (distributor_id, spiff_approval) values ($1, true)
    on conflict (distributor_id) do update set spiff_approval = true`,
    [distributor_id],
  )
  expect(await save(5, 9, [first, second, added])).toEqual([
    ['H1', 5, 2],
    ['H2', 5, null],
    ['H3', 5, 9],
  ])
  // An approval changes the incentive in the database itself, where this rule doesn't apply.
  await backend.sql('update rn_account_products set advisor_incentive = 3 where id = $1', [first.id])
  expect(await save(6, 9, [first])).toEqual([['H1', 6, 3]])
  await aGrant(backend, distributor_id, 'fieldhand', 'approve_spiff_change')
  expect(await save(7, 9, [first])).toEqual([['H1', 7, 9]])
})

test('a call changes levels, brings a deleted line back, and puts a dropped part on its old row', async () => {
  const line = aLine('V1', { service_label: 'Flush', sort: 7 })
  await lines().insert(line)
  const level = {
    id: line.id,
    distributor_id,
    account_id: store.id,
    part_no: 'V1',
    par: 3,
    active: false,
    updated_at: '2026-01-05T10:00:00Z',
  }
  expect((await lines().upsert(level).select('par, active, service_label, sort')).data).toEqual([
    { par: 3, active: false, service_label: 'Flush', sort: 7 },
  ])
  const added = { distributor_id, account_id: store.id, part_no: 'V1', active: true, source: 'visit' }
  expect((await lines().upsert(added, { onConflict: 'account_id,part_no' }).select('id, active, sort')).data).toEqual([
    { id: line.id, active: true, sort: 7 },
  ])
  await lines().delete().eq('id', line.id)
  expect((await lines().upsert(level).select('id, par, in_revenue')).data).toEqual([
    { id: line.id, par: 3, in_revenue: true },
  ])
})

test('a shelf is written by who works the store', async () => {
  const elsewhere = await aStore(backend, await aTerritory(backend, distributor_id))
  const line = await aRow(backend, 'rn_account_products', aLine('X', { account_id: elsewhere.id }))
  const another = aLine('Y', { account_id: elsewhere.id })
  expect((await lines().insert(another)).error?.message).toBe('That store is outside your reach.')
  expect(await lines().update({ par: 1 }).eq('id', line.id).select('id')).toMatchObject({ data: [], error: null })
  const own = await backend.login({ role: 'manager', distributor_id, dealer_id: elsewhere.id })
  expect((await own.client.from('rn_account_products').select('id')).data).toEqual([])
  expect((await own.client.from('rn_account_products').insert(another)).error?.message).toBe(
    'That store is outside your reach.',
  )
})

test('lines without a product are taken over by the one that comes in or is spelled anew', async () => {
  await lines().insert([aLine('0T1'), aLine('T3'), aLine('t-2')])
  const taken = async () =>
    (
      await backend.sql(`select p.part_no from rn_account_products l left join rn_products p on p.id = l.product_id
    where l.part_no in ('0T1', 'T3', 't-2') order by l.part_no collate "C"`)
    ).map(row => row.part_no)
  const admin = await backend.login({ role: 'distributor_admin', distributor_id })
  await admin.client.from('rn_products').insert(
    [
      ['T1', null],
      ['T2-X', null],
      ['T3-A', 'T3'],
      ['T3-B', 'T3'],
    ].map(([part_no, part_short]) => ({ distributor_id, part_no, part_short })),
  )
  expect(await taken()).toEqual(['T1', null, null])
  await admin.client.from('rn_products').update({ part_short: 'T-2' }).eq('part_no', 'T2-X')
  expect(await taken()).toEqual(['T1', null, 'T2-X'])
})

test('a line is priced by what its number means now, and a new product takes none from the one that it carries', async () => {
  const admin = await backend.login({ role: 'distributor_admin', distributor_id })
  const products = () => admin.client.from('rn_products')
  const [first, second] = [await aPricedProduct('M1', 12), await aPricedProduct('M2', 20)]
  await products().update({ part_short: 'MS' }).eq('id', first.id)
  await lines().insert([aLine('MS'), aLine('0M1')])
  const costs = async () => {
    const { data } = await rep.client
      .from('rn_account_pricing')
      .select('part_no, container_cost')
      .in('part_no', ['MS', '0M1', 'M1'])
    return Object.fromEntries(data!.map(({ part_no, container_cost }) => [part_no, container_cost]))
  }
  expect(await costs()).toEqual({ MS: 12, '0M1': 12 })
  await products().update({ part_short: null }).eq('id', first.id)
  await products().update({ part_short: 'MS' }).eq('id', second.id)
  expect(await costs()).toEqual({ MS: 20, '0M1': 12 })
  const taken = await aPricedProduct('0M1', 7)
  expect(await costs()).toEqual({ MS: 20, M1: 12 })
  // A page that read the catalogue earlier still names the former product.
  await lines().insert([{ ...aLine('0M1'), product_id: first.id }])
  expect(await costs()).toEqual({ MS: 20, M1: 12, '0M1': 7 })
  await products().delete().eq('id', taken.id)
  expect(await costs()).toEqual({ MS: 20, M1: 12, '0M1': 12 })
})

test('a price list that brings a new product and Short numbers in one go leaves each line with its product', async () => {
  const admin = await backend.login({ role: 'distributor_admin', distributor_id })
  await aPricedProduct('0N1', 12)
  const line = aLine('N1')
  await lines().insert(line)
  const rows = [
    { distributor_id, part_no: '0N1', part_short: 'NS' },
    { distributor_id, part_no: 'N1', part_short: null },
  ]
  const { error } = await admin.client.from('rn_products').upsert(rows, { onConflict: 'distributor_id,part_no' })
  expect(error).toBeNull()
  const { data } = await lines().select('part_no, rn_products(part_no)').eq('id', line.id)
  expect(data).toEqual([{ part_no: '0N1', rn_products: { part_no: '0N1' } }])
})

test('a line keeps and finds its product, also when a page writes it that does not know of the product yet', async () => {
  const { id: product_id } = await aPricedProduct('U1', 12)
  const [waiting, other] = [aLine('U1'), aLine('U2')]
  const costs = async () =>
    (
      await rep.client
        .from('rn_account_pricing')
        .select('container_cost')
        .in('part_no', ['U1', 'U2', '0U1'])
        .order('part_no')
    ).data!.map(({ container_cost }) => container_cost)
  await lines().insert([waiting, other])
  expect(await costs()).toEqual([12, null])
  await lines().upsert({ ...waiting, product_id: null, par: 5 })
  expect(await costs()).toEqual([12, null])
  await lines().delete().eq('id', waiting.id)
  await lines().update({ part_no: '0U1', product_id: null }).eq('id', other.id)
  expect(await costs()).toEqual([12])
  // The catalogue has given up this spelling, so it means no product any more.
  await backend.sql(`update rn_products set part_no = 'U9' where id = $1`, [product_id])
  await lines().upsert({ ...other, part_no: '0U1', product_id: null })
  expect(await costs()).toEqual([null])
})

test('levels that a call changed days ago give way to later ones; others of the line are written as ever', async () => {
  const [level, joined] = [aLine('LEVEL', { par: 1 }), aLine('JOINED', { par: 1 })]
  const saved = (row: typeof level, par: number, day: string) => ({
    ...row,
    par,
    updated_at: `2026-03-${day}T17:00:00+00:00`,
  })
  for (const [par, day] of [
    [5, '04'],
    [3, '02'],
  ] as const) {
    expect((await lines().upsert([saved(level, par, day)])).error).toBeNull()
    const joins = { ...saved(joined, par, day), id: randomUUID() }
    expect((await lines().upsert([joins], { onConflict: 'account_id,part_no' })).error).toBeNull()
  }
  await lines().update({ retail_price: 9 }).eq('id', level.id)
  const { data } = await lines()
    .select('part_no, par, retail_price')
    .in('part_no', ['LEVEL', 'JOINED'])
    .order('part_no')
  expect(data).toEqual([
    { part_no: 'JOINED', par: 5, retail_price: null },
    { part_no: 'LEVEL', par: 5, retail_price: 9 },
  ])
})
