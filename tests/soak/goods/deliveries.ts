// Deliveries: goods that leave the warehouse for a store. They are pulled there, and the store signs for them at its door.
import type { Login } from '../../backend/kit.ts'
import type { Row } from '../../backend/make.ts'
import { aCall, changeDocument, forOneDocument, signFor, type Call } from './calls.ts'
import {
  begin,
  now,
  put,
  send,
  someGoods,
  take,
  unitsAt,
  type Goods,
  type Pending,
  type Play,
  type Step,
  type Store,
} from './play.ts'
import { sell } from './sales.ts'

interface Delivery extends Pending {
  store: Store
  call: Call
  /** The rep of its store, or somebody of the warehouse. */
  puller: Login
  /** How many were ordered of the parts of which the document bills another number. */
  ordered: Goods
  /** What has left the warehouse. */
  pulled: Goods
  /** What the store has refused at its door. */
  back: Goods
  /** The special orders that it has brought from vans, where there is no warehouse for them to arrive in. */
  fromVans: Row[]
  /** A second document bills what was ordered on the same call after this one was pulled. */
  hasSecond: boolean
}

/** The rep of a store orders goods that a driver shall bring. `before`: what the call has ordered already. */
export async function deliver(
  play: Play,
  store = play.oneOf(play.stores),
  goods = forOneDocument(
    play,
    someGoods(play, part => Math.min(5, unitsAt(play.warehouse, part))),
  ),
  before?: Call,
): Promise<Pending | undefined> {
  if (!store.isDriven || !Object.keys(goods).length) return
  const call = aCall(play, store, goods, before)
  const { visit, rows, document } = call
  const { id } = document.head
  const p_docs = [{ ...document, head: { ...document.head, status: 'ordered', ordered_at: now() } }]
  const p_save = { visit, lines: rows, seen: before?.visit.updated_at ?? '-infinity', gone: [] }
  const { refused, docs } = (await send(play, () =>
    store.van.by.client.rpc('rn_paper_raise', { p_visit: visit.id, p_docs, p_save }),
  )) as Row
  if (refused || !docs?.[0].made) throw new Error(`A delivery is refused: ${JSON.stringify({ refused, docs })}`)
  const delivery: Delivery = {
    id,
    goods,
    places: [play.warehouse],
    next: [],
    store,
    call,
    puller: play.oneOf([play.keeper, ...itsRep(play, store)]),
    ordered: {},
    pulled: {},
    back: {},
    fromVans: [],
    hasSecond: false,
  }
  delivery.next = [
    ['pulled', () => pull(play, delivery)],
    ['changed', () => orderMore(play, delivery)],
    ['picked short', () => pickShort(play, delivery)],
    ['taken over', () => takeOver(play, delivery)],
  ]
  return delivery
}

/** The rep of a store, where reps may deliver. */
const itsRep = ({ settings }: Play, { van }: Store) => (settings.repsDeliver ? [van.by] : [])

/** Who pulls and unpulls: the rep who began with it may not any more, once the store has another one. */
const pullerOf = ({ keeper }: Play, { puller, store }: Delivery) => (puller === store.van.by ? puller : keeper)

const makeVoid = ({ id, store }: Delivery) => changeDocument(store.van.by, id, { status: 'void' })

/** Until the document is pulled, it follows its call: what is ordered now is on it, too. */
async function orderMore(play: Play, delivery: Delivery): Promise<Pending> {
  const { store, goods } = delivery
  const more = someGoods(play, part => ((part === 'Q') === 'Q' in goods && part !== 'S' ? 3 : 0))
  const call = aCall(play, store, more, delivery.call)
  delivery.call = call
  await send(play, () => store.van.by.client.rpc('rn_visit_save', { p_visit: call.visit, p_lines: call.rows }))
  for (const [part, qty] of Object.entries(more)) goods[part] = (goods[part] ?? 0) + qty
  return delivery
}

/** Once the document is pulled, it stays as it is, and what is ordered now takes a document of its own. */
async function orderSecond(play: Play, delivery: Delivery): Promise<void> {
  delivery.hasSecond = true
  begin(play, 'a second delivery', await deliver(play, delivery.store, undefined, delivery.call))
}

/** The document bills another number of a part. */
async function changeLine({ products }: Play, { id }: Delivery, by: Login, part: string, values: Row): Promise<void> {
  await by.client
    .from('rn_invoice_lines')
    .update(values)
    .eq('invoice_id', id)
    .eq('product_id', products[part])
    .throwOnError()
}

/** The warehouse doesn't find all of a part, or finds it again. */
async function pickShort(play: Play, delivery: Delivery): Promise<Pending> {
  const { goods, ordered } = delivery
  const part = play.oneOf(Object.keys(goods))
  const qty_asked = (ordered[part] ??= goods[part]!)
  goods[part] = play.below(qty_asked + 1)
  await changeLine(play, delivery, play.keeper, part, { qty: goods[part], qty_asked })
  delivery.next = [
    ['pulled', () => pull(play, delivery)],
    ['picked short', () => pickShort(play, delivery)],
  ]
  return delivery
}

/** The goods leave the warehouse. Where they don't lie there any more, the document is made void. */
async function pull(play: Play, delivery: Delivery): Promise<Pending | void> {
  const { warehouse, keeper } = play
  const pulled = { ...delivery.goods }
  delivery.pulled = pulled
  if (Object.entries(pulled).some(([part, qty]) => unitsAt(warehouse, part) < qty)) {
    await makeVoid(delivery)
    return
  }
  const by = pullerOf(play, delivery)
  await changeDocument(by, delivery.id, { pulled_by: by.id })
  take(warehouse, pulled)
  const sign: Step = ['signed for', () => signAtDoor(play, delivery)]
  const follow = async () => {
    await orderSecond(play, delivery)
    delivery.next = [sign]
    return delivery
  }
  delivery.next = [
    sign,
    sign,
    ['refused in part', () => refuse(play, delivery)],
    ['taken over', () => takeOver(play, delivery)],
    ['put back', () => putBack(play, delivery)],
  ]
  // A document that its own rep has pulled still follows its call.
  if (by === keeper) delivery.next.push(['followed by more', follow])
  return delivery
}

/** The store doesn't take all of a part at its door. */
async function refuse(play: Play, delivery: Delivery): Promise<Pending> {
  const { goods, ordered, back } = delivery
  const part = play.oneOf(Object.keys(goods))
  const was = goods[part]!
  const qty_asked = (ordered[part] ??= was)
  goods[part] = play.below(was + 1)
  back[part] = (back[part] ?? 0) + was - goods[part]
  const values = { qty: goods[part], qty_asked, qty_back: back[part] }
  await changeLine(play, delivery, pullerOf(play, delivery), part, values)
  return delivery
}

/** The goods go back to their shelves in the warehouse, and have to be pulled again. */
async function putBack(play: Play, delivery: Delivery): Promise<Pending> {
  await changeDocument(pullerOf(play, delivery), delivery.id, { pulled_by: null })
  put(play.warehouse, delivery.pulled)
  delivery.back = {}
  delivery.next = [['pulled', () => pull(play, delivery)]]
  return delivery
}

/** The rep brings the goods himself, from the van. */
async function takeOver(play: Play, delivery: Delivery): Promise<void> {
  const { store, call, pulled } = delivery
  await makeVoid(delivery)
  put(play.warehouse, pulled)
  await send(play, () => store.van.by.client.rpc('rn_call_carry', { p_visit: call.visit.id }))
  begin(play, 'taken over', await sell(play, { store, before: call, isCarried: true }))
}

/** The store signs for the goods. Afterwards it may order more, give all of them back, or have to sign again. */
async function signAtDoor(play: Play, delivery: Delivery): Promise<Pending | void> {
  const { id, store, pulled, back } = delivery
  const { driver, warehouse } = play
  await signFor(play, play.oneOf([driver, ...itsRep(play, store)]), id)
  if (!play.hasWarehouse) await takeFromVans(play, delivery)
  put(warehouse, back)
  for (const [part, qty] of Object.entries(back)) pulled[part]! -= qty
  if (delivery.hasSecond) return
  if (play.chance(0.3)) return orderSecond(play, delivery)
  if (play.chance(0.3)) return giveBack(play, delivery)
  if (!play.chance(0.3)) return
  await changeDocument(store.van.by, id, { signed_on_paper: false })
  delivery.next = [
    ['signed for again', () => signFor(play, driver, id)],
    ['taken back without its ink', () => giveBack(play, delivery)],
  ]
  return delivery
}

async function giveBack(play: Play, delivery: Delivery): Promise<void> {
  await makeVoid(delivery)
  put(play.warehouse, delivery.pulled)
  moveOnVans(play, delivery, put)
}

/** Without a warehouse, special orders arrive on vans. Those that this delivery has brought leave them now. */
async function takeFromVans(play: Play, delivery: Delivery): Promise<void> {
  delivery.fromVans = await play.backend.sql(
    `select van_id, p.part_no, o.qty::float, exists (
       select from rn_stock_moves c
       where c.location_id = van_id and c.product_id = p.id and c.reason = 'count' and c.qty < 0 and c.occurred_at > fulfilled_at) as was_short
     from rn_special_orders o
     join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id) where invoice_id = $1`,
    [delivery.id],
  )
  moveOnVans(play, delivery, take)
}

function moveOnVans({ vans }: Play, { fromVans }: Delivery, move: typeof put | typeof take): void {
  for (const { van_id, part_no, qty, was_short } of fromVans) {
    const van = vans.find(one => one.id === van_id)!
    move(van, { [part_no]: qty })
    // A count has found some missing since the order arrived. Whether these or others, only the next count can tell.
    if (was_short) van.uncounted.add(part_no)
  }
}
