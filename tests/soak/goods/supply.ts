// Goods that come from outside.
import { randomUUID } from 'node:crypto'
import type { Row } from '../../backend/make.ts'
import { inWords, now, partOf, put, send, someGoods, type Goods, type Play } from './play.ts'

/** Goods come into the warehouse without an order. */
export async function receive(play: Play, goods: Goods): Promise<string> {
  const { keeper, warehouse } = play
  if (!play.hasWarehouse) return 'nothing'
  const p_lines = Object.entries(goods).map(([part_no, qty]) => ({ part_no, qty }))
  const p_id = randomUUID()
  await send(play, () => keeper.client.rpc('rn_receipt_post', { p_id, p_location: warehouse.id, p_lines }))
  put(warehouse, goods)
  return inWords(goods)
}

/** The warehouse orders some goods and all approved special orders, and receives them. A part may come short. */
export async function orderStock(play: Play): Promise<string> {
  const { keeper, warehouse, products } = play
  if (!play.hasWarehouse) return fulfil(play)
  const open = (await keeper.client.rpc('rn_stock_order_specials').throwOnError()).data as Row[]
  const specials = open.filter(({ status }) => status === 'approved')
  const goods = someGoods(play, () => 10)
  for (const { part_no, qty } of specials) goods[partOf(part_no)] = (goods[partOf(part_no)] ?? 0) + qty
  if (!Object.keys(goods).length) return 'nothing'
  const p_lines = Object.entries(goods).map(([part_no, qty]) => ({ part_no, product_id: products[part_no], qty }))
  const order = { p_id: randomUUID(), p_notes: '', p_lines, p_specials: specials.map(({ id }) => id) }
  const p_doc = await send(play, () => keeper.client.rpc('rn_stock_order_place', order))
  const { data } = await keeper.client.from('rn_stock_doc_lines').select().eq('stock_doc_id', p_doc).throwOnError()
  const p_received = data.map(({ id, part_no, qty_requested }) => {
    if (play.chance(0.2)) goods[part_no] = play.below(qty_requested)
    return { id, qty: goods[part_no] }
  })
  await send(play, () => keeper.client.rpc('rn_stock_order_receive', { p_doc, p_received }))
  put(warehouse, goods)
  return inWords(goods)
}

/**
 * Without books of a warehouse nothing is received there: the administrator marks approved special orders as fulfilled, and they lie on the van of
 * the store's rep.
 */
async function fulfil({ backend, distributor_id, admin, vans }: Play): Promise<string> {
  // `counts`: whether the van's books hear of it. Of a part that its maker bills they do only where they have it already.
  const approved = await backend.sql(
    `select o.id, v.id as van_id, p.part_no, o.qty::float, p.oem is null or private.stock_of(v.id, p.id::text, $1) is not null as counts
     from rn_special_orders o join accounts a on a.id = account_id
     join rn_stock_locations v on v.territory_id = a.territory_id
     join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id)
     where o.distributor_id = $1 and o.status = 'approved' order by requested_at, o.qty`,
    [distributor_id],
  )
  for (const { id, van_id, part_no, qty, counts } of approved) {
    await admin.client.from('rn_special_orders').update({ fulfilled_at: now() }).eq('id', id).throwOnError()
    const van = vans.find(one => one.id === van_id)!
    put(van, { [part_no]: qty })
    if (!counts) van.uncounted.add(part_no)
  }
  return approved.map(({ part_no, qty }) => `${part_no} ${qty}`).join(', ')
}
