// 12 and 0012 can be two products. Whatever looks for a part asks the catalogue, and never takes the one for the other.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { aShelf } from '../pages/route.ts'
import { aShop, now, press, raise, type Shop } from './acts.ts'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDocument, aRow, aTerritory, aVan, aWarehouse, type Row } from './make.ts'

let backend: TestBackend
let at: Shop
let twelve: Row
let other: Row

beforeAll(async () => {
  backend = await testBackend()
  at = await aShop(backend)
  const { distributor_id } = at
  twelve = await aRow(backend, 'rn_products', { distributor_id, part_no: '12', special_order: true })
  other = await aRow(backend, 'rn_products', { distributor_id, part_no: '0012', special_order: true })
  at.products.push(twelve, other)
})
afterAll(() => backend?.stop())

test('a part is its product, else the product that the number means, else the number without its zeros', async () => {
  const { distributor_id } = at
  const partOf = async (product: string | null, written: string) =>
    (await backend.sql('select private.part_of($1, $2, $3) as part', [product, written, distributor_id]))[0]!.part
  expect(await partOf(other.id, '12')).toBe(other.id)
  expect([await partOf(null, '12'), await partOf(null, ' 0012')]).toEqual([twelve.id, other.id])
  // 012 could mean both products, so it is taken for neither.
  expect(await partOf(null, '012')).toBe('12')
  expect(await partOf(null, '007x')).toBe(await partOf(null, '7X'))
})

test('a call on the one takes neither price, request nor arrival of the other', async () => {
  const { distributor_id, store, rep } = at
  const { id: price_list_id } = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'West' })
  await aRow(backend, 'rn_price_list_items', {
    distributor_id,
    price_list_id,
    product_id: twelve.id,
    price: 30,
    effective_from: '2026-01-01',
  })
  await aShelf(backend, store, { price_list_id, goods: [{ part_no: '12', product: twelve }] })
  const asked = press(at, rep, { '0012': 2, '002310': 1 })
  const request = { distributor_id, account_id: store.id, qty: 2, visit_id: asked.p_visit, requested_by: rep.id }
  const ordered = async () =>
    (await backend.sql('select part_no, unit_price from private.order_of($1)', [asked.p_visit])).map(
      ({ part_no, unit_price }) => `${part_no} ${unit_price}`,
    )

  asked.p_docs = []
  asked.p_requests = ['12', '0012'].map(part_no => ({ ...request, id: randomUUID(), part_no }))
  expect((await raise(rep, asked)).requests).toEqual([
    { part_no: '12', said: 'requested' },
    { part_no: '0012', said: 'requested' },
  ])
  const arrive = (part_no: string) =>
    backend.sql(`update rn_special_orders set approved_at = now(), fulfilled_at = now() where part_no = $1`, [part_no])
  await arrive('12')
  expect(await ordered()).toEqual(['002310 null'])
  await arrive('0012')
  expect(await ordered()).toEqual(['0012 null', '002310 null'])
})

test('goods billed under the number of another product leave the van under their own', async () => {
  const { distributor_id, store } = at
  const { id: invoice_id } = await aDocument(backend, store, { status: 'draft' })
  await aRow(backend, 'rn_invoice_lines', {
    distributor_id,
    invoice_id,
    part_no: '0012',
    product_id: twelve.id,
    qty: 3,
  })
  await backend.sql(`update rn_invoices set status = 'issued' where id = $1`, [invoice_id])
  expect(await backend.sql('select part_no, qty::int from rn_stock_moves where invoice_id = $1', [invoice_id])).toEqual(
    [{ part_no: '12', qty: -3 }],
  )
})

test('what somebody earns on the one is not carried over to the other', async () => {
  const { distributor_id, store, rep } = at
  await backend.sql('update rn_distributor_settings set spiff_approval = true where distributor_id = $1', [
    distributor_id,
  ])
  await backend.sql(`update rn_account_products set tech_incentive = 4 where account_id = $1 and part_no = '12'`, [
    store.id,
  ])
  const { data } = await rep.client
    .from('rn_account_products')
    .insert({ distributor_id, account_id: store.id, part_no: '0012', product_id: other.id, tech_incentive: 1 })
    .select('tech_incentive')
  expect(data).toEqual([{ tech_incentive: 1 }])
})

test('what a van holds of a part stays, whatever becomes of the number that it was loaded under', async () => {
  const { distributor_id, van, rep } = at
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no: 'V-700', part_short: '700' })
  const moved = (part_no: string, qty: number) =>
    aRow(backend, 'rn_stock_moves', {
      distributor_id,
      location_id: van.id,
      product_id: product.id,
      part_no,
      qty,
      reason: 'load',
    })
  await moved('V-700', 6)
  await moved('700', 4)
  await backend.sql(`update rn_products set part_short = '701' where id = $1`, [product.id])
  await aRow(backend, 'rn_products', { distributor_id, part_no: '700' })
  const held = async () =>
    (
      await rep.client
        .from('rn_stock_on_hand')
        .select('part_no, on_hand')
        .eq('location_id', van.id)
        .like('part_no', '%70%')
    ).data
  expect(await held()).toEqual([{ part_no: 'V-700', on_hand: 10 }])
  await moved('701', -3)
  await aRow(backend, 'rn_products', { distributor_id, part_no: '701' })
  expect(await held()).toEqual([{ part_no: 'V-700', on_hand: 7 }])
})

test('goods that are under way when their number is corrected move as what they are', async () => {
  const { distributor_id, van, store, rep, mate } = at
  const south = await aTerritory(backend, distributor_id, { name: 'South' })
  const there = await aVan(backend, south)
  const sue = await backend.login({ role: 'fieldhand', distributor_id, territory_id: south.id })
  const act = ({ client }: Login, name: string, args: Row) => client.rpc(name, args).throwOnError()
  const goods = await aRow(backend, 'rn_products', { distributor_id, part_no: 'G-1' })
  const machine = await aRow(backend, 'rn_products', { distributor_id, part_no: 'M-1', kind: 'equipment' })
  const p_lines = ['G-1', 'M-1'].map(part_no => ({ part_no, qty: 10 }))
  await act(rep, 'rn_receipt_post', { p_id: randomUUID(), p_location: van.id, p_lines })

  const lent = { id: randomUUID(), part_no: 'M-1', product_id: machine.id, placed_on: '2026-03-02' }
  await act(rep, 'rn_equipment_place', { p_account: store.id, p_machines: [lent], p_from: van.id })
  const sent = { p_id: randomUUID(), p_from: van.id, p_to: there.id, p_day: '2026-03-02' }
  await act(rep, 'rn_transfer_send', { ...sent, p_lines: [{ part_no: 'G-1', counted: 4 }] })
  const warehouse = await aWarehouse(backend, distributor_id)
  const keeper = await backend.login({ role: 'warehouse_manager', distributor_id })
  await act(keeper, 'rn_receipt_post', { p_id: randomUUID(), p_location: warehouse.id, p_lines })
  const pulled = { pulled_by: keeper.id, pulled_at: now() }
  const load = { distributor_id, location_id: van.id, counterparty_location_id: warehouse.id, kind: 'load', ...pulled }
  const { id: stock_doc_id } = await aRow(backend, 'rn_stock_docs', { ...load, status: 'draft' })
  const asked = { distributor_id, stock_doc_id, product_id: goods.id, part_no: 'G-1', qty_requested: 3, ...pulled }
  const { id } = await aRow(backend, 'rn_stock_doc_lines', asked)

  await backend.sql(`update rn_products set part_no = replace(part_no, '1', '2') where id in ($1, $2)`, [
    goods.id,
    machine.id,
  ])
  const counted = { part_no: 'G-2', counted: 7, seen: { 'G-2': 10 } }
  await act(keeper, 'rn_count_post', { p_id: randomUUID(), p_location: warehouse.id, p_lines: [counted] })
  await act(sue, 'rn_transfer_sign', { p_id: sent.p_id })
  const p_seen = [{ id, qty_requested: 3, qty_received: null }]
  await act(mate, 'rn_load_receive', { p_load: stock_doc_id, p_lines: [{ id, part_no: 'G-1', received: 3 }], p_seen })
  await act(rep, 'rn_equipment_collect', { p_account: store.id, p_machines: [{ id: lent.id }], p_on: '2026-03-03' })
  expect(
    await backend.sql(
      `select location_id, part_no, qty::int from private.stock where part_no similar to '[GM]-_' order by part_no, qty, location_id = $1`,
      [warehouse.id],
    ),
  ).toEqual([
    { location_id: there.id, part_no: 'G-2', qty: 4 },
    { location_id: warehouse.id, part_no: 'G-2', qty: 7 },
    { location_id: van.id, part_no: 'G-2', qty: 9 },
    { location_id: van.id, part_no: 'M-2', qty: 10 },
    { location_id: warehouse.id, part_no: 'M-2', qty: 10 },
  ])
})

test('a number is corrected to one that a transfer has moved goods under, too', async () => {
  const { distributor_id, van } = at
  const product = await aRow(backend, 'rn_products', { distributor_id, part_no: 'T-1' })
  const send = async () => {
    const place = { distributor_id, location_id: van.id }
    const { id: stock_doc_id } = await aRow(backend, 'rn_stock_docs', { ...place, kind: 'transfer', status: 'posted' })
    const move = { ...place, stock_doc_id, reason: 'transfer' }
    await aRow(backend, 'rn_stock_moves', { ...move, part_no: 'T-2', qty: -2 })
    await aRow(backend, 'rn_stock_moves', { ...move, part_no: 'T-1', product_id: product.id, qty: -3 })
  }
  await send()
  await backend.sql(`update rn_products set part_no = 'T-2' where id = $1`, [product.id])
  // This transfer was under way while the number was corrected.
  await send()
  const held = `select part_no, qty::int from private.stock where part_no like 'T-_'`
  expect(await backend.sql(held)).toEqual([{ part_no: 'T-2', qty: -10 }])
})
