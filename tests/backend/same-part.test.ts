// 12 and 0012 can be two products. Whatever looks for a part asks the catalogue, and never takes the one for the other.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { aShelf } from '../pages/route.ts'
import { aShop, press, raise, type Shop } from './acts.ts'
import { testBackend, type TestBackend } from './kit.ts'
import { aDocument, aRow, type Row } from './make.ts'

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
  // Both could be meant, so neither is.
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
