// The accounts page works out what the database does: the same lines go through both.
import { afterAll, beforeAll, expect, test } from 'vitest'
import { laborRow, priceRow, totalService } from '../../public/accounts/shelf/pricing.ts'
import { toCents } from '../../public/session/index.ts'
import { cases, terms, type Holds } from '../pricing.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, type Row } from './make.ts'

let backend: TestBackend

beforeAll(async () => {
  backend = await testBackend()
})
afterAll(() => backend?.stop())

const inCents = (figures: [string, unknown][]) =>
  Object.fromEntries(figures.map(([name, figure]) => [name, figure === null ? null : toCents(Number(figure))]))

function onPage(holds: Holds, cost: number | null) {
  const [line, account] = [
    { part_no: 'A', ...holds },
    { rate: terms.labor_rate, markup: terms.markup },
  ]
  const [price, labor] = [priceRow(line, cost, account), laborRow(line, account)]
  return inCents(
    Object.entries({
      cost: price.cost,
      basis: price.basis,
      incentive: price.incBilled,
      unit: price.costAllIn,
      retail: price.retail,
      labor: labor.charge,
      total: totalService(line, price, labor),
      services: price.svcPerCont,
      service: price.costPerService,
      markup: price.markup,
      rate: labor.rateInForce,
    }),
  )
}

const columns = {
  cost: 'container_cost',
  basis: 'cost_with_incentives',
  incentive: 'incentive_per_container',
  unit: 'container_cost_with_incentives',
  retail: 'retail_parts',
  labor: 'labor_charge',
  total: 'total_service',
  services: 'services_per_container',
  service: 'cost_per_service',
  markup: 'markup_in_force',
  rate: 'labor_rate_in_force',
}
const inDatabase = (row: Row) => inCents(Object.entries(columns).map(([name, column]) => [name, row[column]]))

test('a line comes to the same cents on the page and in the database, by the price that its store’s list has in force', async () => {
  const { id: distributor_id } = await aDistributor(backend)
  const territory = await aTerritory(backend, String(distributor_id))
  const store = await aStore(backend, territory)
  const [list, other] = [
    await aRow(backend, 'rn_price_lists', { distributor_id, name: 'West' }),
    await aRow(backend, 'rn_price_lists', { distributor_id, name: 'East' }),
  ]
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id: store.id, price_list_id: list.id, ...terms })
  const products = new Map<string, string>()
  for (const [part_no, listed, holds] of cases) {
    const { id: product_id } = await aRow(backend, 'rn_products', { distributor_id, part_no })
    products.set(part_no, product_id)
    await aRow(backend, 'rn_account_products', { distributor_id, account_id: store.id, product_id, part_no, ...holds })
    const prices: [Row, string, number][] = [[other, '2020-01-01', 7]]
    if (listed !== null) prices.push([list, '2020-01-01', 1], [list, '2021-01-01', listed], [list, '2100-01-01', 2])
    for (const [{ id: price_list_id }, effective_from, price] of prices) {
      await aRow(backend, 'rn_price_list_items', { price_list_id, product_id, price, effective_from })
    }
  }
  const { client } = await backend.login({
    role: 'fieldhand',
    distributor_id: String(distributor_id),
    territory_id: territory.id,
  })
  const prices = await client.from('rn_current_prices').select('product_id, price').eq('price_list_id', list.id)
  const priced = await client.from('rn_account_pricing').select('*').eq('account_id', store.id)
  for (const [part_no, , holds, comes] of cases) {
    const listed = prices.data!.find(({ product_id }) => product_id === products.get(part_no))?.price ?? null
    const here = onPage(holds, listed)
    expect.soft(here, part_no).toMatchObject(comes)
    expect.soft(inDatabase(priced.data!.find(row => row.part_no === part_no)), part_no).toEqual(here)
  }
})

test('a price is whole cents on file, whoever writes it: paper bills what the customer signs for', async () => {
  const { id: distributor_id } = await aDistributor(backend)
  const [list, { id: product_id }] = [
    await aRow(backend, 'rn_price_lists', { distributor_id, name: 'West' }),
    await aRow(backend, 'rn_products', { distributor_id, part_no: '115' }),
  ]
  const { client } = await backend.login({ role: 'distributor_admin', distributor_id: String(distributor_id) })
  const written = await client
    .from('rn_price_list_items')
    .insert({
      distributor_id,
      price_list_id: list.id,
      product_id,
      effective_from: '2020-01-01',
      price: 30.005,
    } as never)
    .select('price')
    .single()
  expect(written.data).toEqual({ price: 30.01 })
  const changed = await client
    .from('rn_price_list_items')
    .update({ price: 11.45 * 1.1 })
    .eq('product_id', product_id)
    .select('price')
  expect(changed.data).toEqual([{ price: 12.6 }])
})

test('no line parts the page from the database, whatever it holds', async () => {
  const always = {
    cost: [640, 25.25, 0.01, 12.345, 0, 99.99, null],
    size_gallons: [null, 16, 0.25, 55, 0.125, 1.25, 0, 3, 2.64],
    qts_per_service: [null, 2, 4, 6, 0.5, 0, 7.5, 1.3],
    advisor_incentive: [null, 2.5, 5.01, 0, 0.33],
    tech_incentive: [2.5, null, 1.005, 0],
    alt_incentive: [null, 0.67],
    additional_parts: [null, 3, 0, 1.115],
    labor_time: [null, 0.5, 0, 0.3, 1.15],
  }
  const seldom = {
    container_incentive: [150, 0, 3.33],
    markup: [0.675, 0, 1.1],
    retail_price: [50, 0],
    labor_rate: [99.99, 0],
    labor_price: [45, 0],
  }
  let last = 1
  const next = () => (last = (last * 48_271) % 2_147_483_647)
  const pick = <T>(list: T[]) => list[next() % list.length]!
  const lines = Array.from({ length: 3000 }, (_, n): Row =>
    Object.fromEntries([
      ['n', n],
      ...Object.entries(always).map(([key, list]) => [key, pick<number | null>(list)]),
      ...Object.entries(seldom).map(([key, list]) => [key, next() % 4 ? null : pick(list)]),
    ]),
  )
  const keys = [...Object.keys(always), ...Object.keys(seldom)]
  const found = await backend.sql(
    `select cost as container_cost, f.* from jsonb_to_recordset($1) as l (n integer, ${keys.map(key => `${key} numeric`).join(', ')}),
    lateral rn_line_figures(cost, size_gallons, qts_per_service, advisor_incentive, tech_incentive, alt_incentive, container_incentive, additional_parts,
      retail_price, coalesce(markup, ${terms.markup}), labor_time, coalesce(labor_rate, ${terms.labor_rate}), labor_price) f order by n`,
    [JSON.stringify(lines)],
  )
  const both = lines.map((line, n) => ({ line, page: onPage(line, line.cost), database: inDatabase(found[n]!) }))
  expect(both.filter(({ page, database }) => JSON.stringify(page) !== JSON.stringify(database)).slice(0, 3)).toEqual([])
})
