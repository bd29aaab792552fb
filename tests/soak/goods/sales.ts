// Sales from a van. The store signs on the rep's device, and the paper is sent at once or when the signal is back.
import { randomUUID } from 'node:crypto'
import type { Row } from '../../backend/make.ts'
import { aCall, changeDocument, forOneDocument, handover, signFor, type Call } from './calls.ts'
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
  type Store,
  type Van,
} from './play.ts'

interface SaleOf {
  store?: Store
  goods?: Goods
  /** The store has ordered this before, on the same call. */
  before?: Call
  /** The rep brings it though drivers serve the store. */
  isCarried?: boolean
  /** Only tried out: no goods change places, and the documents are deleted afterwards. */
  isTest?: boolean
}

interface Sale extends Pending {
  store: Store
  /** The van that it was sold from. The store may have another rep by the time the paper is sent. */
  van: Van
  call: Call
  isTest: boolean
}

/** Answers undefined where nothing is sold. */
export async function sell(
  play: Play,
  {
    store = play.oneOf(play.stores),
    goods = forOneDocument(
      play,
      someGoods(play, part => Math.min(5, unitsAt(store.van, part))),
    ),
    before,
    isCarried = false,
    isTest = false,
  }: SaleOf = {},
): Promise<Pending | undefined> {
  if ((store.isDriven && !isCarried && !goods.S) || !Object.keys(goods).length) return
  const { van } = store
  const call = aCall(play, store, goods, before)
  const ink = { ink_id: randomUUID(), signature: 'data:image/png;base64,', signed_at: now(), received_by: 'Joe' }
  const document = { ...call.document, ink, submit: handover(van.by) }
  const { data: sealed } = await van.by.client
    .from('rn_van_seals')
    .select()
    .eq('territory_id', van.territory_id)
    .single()
  if (!isTest) take(van, goods)
  const sale: Sale = { id: call.document.head.id, goods, places: [van], next: [], store, van, call, isTest }
  sale.next = [['sent', () => land(play, sale, document, sealed?.seal)]]
  return sale
}

/** The call and its signed document reach the database. `seal` names the van that the goods were taken from. */
async function land(play: Play, sale: Sale, document: Row, seal: string | undefined): Promise<Pending | void> {
  const { id, store, call } = sale
  const { by } = store.van
  await send(play, () => by.client.rpc('rn_visit_save', { p_visit: call.visit, p_lines: call.rows }))
  const paper = { p_visit: call.visit.id, p_docs: [document], p_seal: seal }
  const { refused } = (await send(play, () => by.client.rpc('rn_paper_land', paper))) as Row
  if (refused) throw new Error(`Paper is refused: ${JSON.stringify(refused)}`)
  if (sale.isTest) {
    sale.next = [['cleared', () => clear(play, sale)]]
    return sale
  }
  if (play.chance(0.2)) return giveBack(sale)
  if (play.chance(0.2)) {
    await changeDocument(by, id, { signature: null })
    sale.next = [
      ['signed for again', () => signFor(play, store.van.by, id)],
      ['given back without its ink', () => giveBack(sale)],
    ]
    return sale
  }
  if (play.chance(0.3)) begin(play, 'a second sale', await sell(play, { store, before: call }))
}

async function giveBack({ id, store, van, goods }: Sale): Promise<void> {
  await changeDocument(store.van.by, id, { status: 'void' })
  put(van, goods)
}

async function clear(play: Play, { id }: Sale): Promise<void> {
  await send(play, () => play.admin.client.rpc('rn_purge_documents', { p_ids: [id] }))
}
