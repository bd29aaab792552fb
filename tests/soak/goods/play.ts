// What the acts of `playGoods` share: the distributor that is played, and what lies on its shelves.
import { randomUUID } from 'node:crypto'
import type { Login, TestBackend } from '../../backend/kit.ts'
import type { Row } from '../../backend/make.ts'
import type { Luck } from '../dice.ts'
import type { Settings } from '../settings.ts'

/**
 * 12 and 0012 are two products, and 0470 is also written 470. Q goes on a slip, because its maker bills it. S is carried by no van: stores have to
 * ask for it.
 */
export const parts = ['A', '12', '0012', '0470', 'Q', 'S']
export const spellingsOf = (part: string) => (part === '0470' ? ['0470', '470'] : [part])
export const partOf = (part_no: string) => (part_no === '470' ? '0470' : part_no)

/** How many there are of each part. */
export type Goods = Record<string, number>

/** The warehouse or a van. */
export interface Place {
  id: string
  name: string
  /** Who counts, sends and receives here. */
  by: Login
  /** What really lies here. */
  shelf: Map<string, number>
  /** Parts of which the books may have a wrong number until the next count. */
  uncounted: Set<string>
}

export interface Van extends Place {
  territory_id: string
}

export interface Store {
  id: string
  /** The van of the rep who works the store. */
  van: Van
  /** Whether drivers shall bring what the store orders, and whether they do: some distributors have no drivers. */
  isMarked: boolean
  isDriven: boolean
}

/** Something that has begun and isn't over: a load, a sale, a request. While it lasts, the books of its places may differ from their shelves. */
export interface Pending {
  id: string
  goods: Goods
  places: Place[]
  /** What may happen next. One of these is drawn, so what is listed twice happens more often. */
  next: Step[]
}
/** Answers what is still pending after it, if anything is. */
export type Step = [words: string, act: () => Promise<Pending | void>]

export interface Play extends Luck {
  backend: TestBackend
  settings: Settings
  distributor_id: string
  /** Two people of the warehouse: what one has pulled, the other verifies. */
  keeper: Login
  checker: Login
  admin: Login
  driver: Login
  /** Some distributors keep no books of a warehouse (`hasWarehouse` is false). Then this one always has enough of everything. */
  warehouse: Place
  hasWarehouse: boolean
  vans: Van[]
  stores: Store[]
  /** All places that have books. */
  places: Place[]
  /** The id of each product, by its part. */
  products: Record<string, string>
  /** How many units stores have ordered specially so far. */
  specials: number
  pending: Pending[]
  /** What has happened, in words. */
  log: string[]
}

export const now = () => new Date().toISOString()
export const today = () => now().slice(0, 10)

export const unitsAt = ({ shelf }: Place, part: string) => shelf.get(part) ?? 0

export function put(place: Place, goods: Goods): void {
  for (const [part, qty] of Object.entries(goods)) place.shelf.set(part, unitsAt(place, part) + qty)
}
export function take(place: Place, goods: Goods): void {
  for (const [part, qty] of Object.entries(goods)) place.shelf.set(part, unitsAt(place, part) - qty)
}

/** About half of the parts, and of each a number up to `most`. */
export const someGoods = ({ chance, below }: Luck, most: (part: string) => number): Goods =>
  Object.fromEntries(parts.filter(part => chance(0.5) && most(part) >= 1).map(part => [part, 1 + below(most(part))]))

/** As in "A 3, 0470 1". */
export const inWords = (goods: Goods) =>
  Object.entries(goods)
    .map(([part, qty]) => `${part} ${qty}`)
    .join(', ')

/** Rows of `rn_stock_doc_lines`, each with the values of `more`. */
export const stockLines = ({ distributor_id, products }: Play, goods: Goods, more: Row) =>
  Object.entries(goods).map(([part, qty], sort) => ({
    id: randomUUID(),
    distributor_id,
    part_no: part,
    product_id: products[part],
    sort,
    qty_requested: qty,
    ...more,
  }))

/** Sends a request and answers its data. Now and then it is sent twice, as by somebody who got no answer and presses again. */
export async function send<T>(
  { chance }: Luck,
  request: () => PromiseLike<{ data: T; error: { message: string } | null }>,
): Promise<T> {
  if (chance(0.15)) await request()
  const { data, error } = await request()
  if (error) throw new Error(error.message)
  return data
}

const where = ({ places }: Pending) => places.map(({ name }) => name).join(' and ')

/** From now on this is pending. Nothing has begun where `what` is undefined. */
export function begin({ log, pending }: Play, words: string, what: Pending | undefined): void {
  if (!what) return
  log.push(`${words}: ${inWords(what.goods)} at ${where(what)}`)
  pending.push(what)
}

export async function goOn(play: Play, what: Pending, [words, act] = play.oneOf(what.next)): Promise<void> {
  play.log.push(`${inWords(what.goods)} at ${where(what)}: ${words}`)
  play.pending.splice(play.pending.indexOf(what), 1)
  const left = await act()
  if (left) play.pending.push(left)
}

/** Brings all that is pending to its end, by the first step each time. */
export async function finish(play: Play): Promise<void> {
  for (let [first] = play.pending; first; [first] = play.pending) await goOn(play, first, first.next[0])
}
