// Loads: what a rep wants from the warehouse for the van.
import { randomUUID } from 'node:crypto'
import type { Login } from '../../backend/kit.ts'
import type { Row } from '../../backend/make.ts'
import {
  inWords,
  now,
  parts,
  put,
  send,
  stockLines,
  take,
  unitsAt,
  type Goods,
  type Pending,
  type Place,
  type Play,
} from './play.ts'

/** A rep asks for a load. `findLoads` makes it pending. */
export async function askForLoad(play: Play, van: Place, goods: Goods): Promise<string> {
  const id = randomUUID()
  const load = { id, distributor_id: play.distributor_id, location_id: van.id, kind: 'load', status: 'draft' }
  await van.by.client.from('rn_stock_docs').insert(load).throwOnError()
  const lines = stockLines(play, goods, { stock_doc_id: id })
  if (lines.length) await van.by.client.from('rn_stock_doc_lines').insert(lines).throwOnError()
  return `${inWords(goods)} for ${van.name}`
}

/** Makes all open loads pending. Some were begun by no rep: special orders that arrive join a load of their van, or begin one. */
export async function findLoads(play: Play): Promise<void> {
  const loads = await play.backend.sql(
    `select id, location_id from rn_stock_docs where distributor_id = $1 and kind = 'load' and status = 'draft' order by created_at, id`,
    [play.distributor_id],
  )
  for (const { id, location_id } of loads) {
    if (play.pending.some(what => what.id === id)) continue
    const van = play.vans.find(one => one.id === location_id)!
    const load: Load = { id, van, goods: {}, places: [play.warehouse, van], next: [] }
    load.next = [['pulled', () => pull(play, load)]]
    play.pending.push(load)
  }
}

/** A load for a van. Its `goods` are what has left the warehouse. */
interface Load extends Pending {
  van: Place
}

const linesOf = ({ keeper }: Play) => keeper.client.from('rn_stock_doc_lines')
const readLines = async (play: Play, { id }: Load) =>
  (await linesOf(play).select().eq('stock_doc_id', id).throwOnError()).data as Row[]

async function change({ client }: Login, { id }: Load, values: Row): Promise<void> {
  const { data, error } = await client.from('rn_stock_docs').update(values).eq('id', id).select('id')
  if (!data?.length) throw new Error(error?.message ?? 'no row')
}

function fetch({ warehouse }: Play, { goods }: Load, part: string, qty: number): void {
  take(warehouse, { [part]: qty })
  goods[part] = (goods[part] ?? 0) + qty
}

async function pull(play: Play, load: Load): Promise<Pending | void> {
  const { keeper, warehouse } = play
  const lines = await readLines(play, load)
  // A load is empty when stores have turned down all special orders on it.
  if (!lines.length) return
  for (const { id, part_no, qty_requested } of lines) {
    const qty = Math.min(play.chance(0.2) ? 1 : qty_requested, unitsAt(warehouse, part_no))
    await linesOf(play).update({ qty_received: qty }).eq('id', id).throwOnError()
    fetch(play, load, part_no, qty)
  }
  await change(keeper, load, { pulled_by: keeper.id })
  load.next = [
    ['verified', () => verify(play, load)],
    ['verified', () => verify(play, load)],
    ['discarded', () => discard(play, load)],
    ['added to', () => add(play, load)],
  ]
  return load
}

/** Puts two more of a part on a load that has been pulled. */
async function add(play: Play, load: Load): Promise<Pending> {
  const { keeper, warehouse } = play
  const part = play.oneOf(parts)
  if (unitsAt(warehouse, part) < 2) return load
  const more = { stock_doc_id: load.id, qty_received: 2, added_at: now(), pulled_at: now(), pulled_by: keeper.id }
  await linesOf(play)
    .insert(stockLines(play, { [part]: 2 }, more))
    .throwOnError()
  fetch(play, load, part, 2)
  return load
}

/** The load is verified, and reaches the van: by itself, or once its rep has received it. */
async function verify(play: Play, load: Load): Promise<void> {
  const { checker, settings } = play
  const { id, van, goods } = load
  await change(checker, load, { verified_by: checker.id })
  if (!settings.rules.load_posts_on_verify) {
    const p_seen = await readLines(play, load)
    const p_lines = p_seen.map(line => ({ ...line, asked: line.qty_requested, received: line.qty_received ?? 0 }))
    await send(play, () => van.by.client.rpc('rn_load_receive', { p_load: id, p_lines, p_seen }))
  }
  put(van, goods)
}

/** The rep doesn't want the load any more, and the warehouse puts it back. */
async function discard({ keeper, warehouse }: Play, load: Load): Promise<void> {
  const { id, van, goods } = load
  await change(van.by, load, { discard_requested_by: van.by.id })
  const { data } = await keeper.client.from('rn_stock_docs').delete().eq('id', id).select('id')
  if (data?.length !== 1) throw new Error('A load that nobody wants stays.')
  put(warehouse, goods)
}
