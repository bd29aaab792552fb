// The four lists of parts for a load ticket: ordered before, on the shelves of stores with a call ahead, on the van, and the whole catalogue.
import { forIds, rnFetchAll } from '../../../data/index.ts'
import { client, planAhead, tell, waitBriefly } from '../../../page/index.ts'
import { rnIsoOf, rnMidday, rnToday } from '../../../session/index.ts'
import { counted } from '../../../theme/index.ts'
import { tidy } from '../../figures.ts'
import { allProducts, canonOf, keyOf } from '../../parts.ts'
import { page } from '../../state.ts'
import { readStores } from '../carried.ts'
import { throughDay } from '../through.ts'
import { USUAL } from '../usual.ts'

/** Which parts the picker lists: those ordered before, those on the shelves of stores with a call ahead, those on the van, or the whole catalogue. */
export type Pool = 'previous' | 'coming' | 'available' | 'all'

/** A part that can be added to a load ticket. `key`: the normalized part number. `note`: why the part is listed, or how it is packed. */
export interface PoolRow {
  key: string
  part_no: string
  note: string
}

/** The last order of a part, as the database answers it. An order that this van brings is preferred to those that a driver brings. */
interface EarlierOrder {
  /** The part number as it was written in the order. */
  raw: string
  qty: number | null
  /** The day of the order. */
  when: string
  account_id: string
  /** Whether this van brings the goods, and no driver. */
  mine: boolean
  /** How many earlier orders of the part came from stores that no driver serves. */
  n: number
  /** How many units of the part stores that no driver serves have ordered before, in all. */
  total: number | null
}

/** The parts that were ordered before; null until they were read. */
let PREV: PoolRow[] | null = null
/** The parts on the shelves of the stores that are called on through the day `through`; null until they were read. */
let COMING: { through: string; rows: PoolRow[] } | null = null

/** For instance “Fri, 10/2”. */
const dayWord = (date: string): string =>
  rnMidday(date).toLocaleDateString('en-US', { weekday: 'short', month: 'numeric', day: 'numeric' })

function weeksAgo(date: string): string {
  const weeks = Math.round((Date.now() - rnMidday(date).getTime()) / (7 * 86_400_000))
  return weeks > 0 ? `${counted(weeks, 'week')} ago` : 'this week'
}

export async function loadPrevious(): Promise<void> {
  if (PREV) return
  tell('lpMsg', 'Looking…', 'busy')
  const stores = await readStores()
  const { data, error } =
    stores.error || !stores.data.length
      ? { data: [], error: stores.error }
      : await client.rpc('rn_load_previous', { p_accounts: stores.data.map(({ id }) => id) })
  if (error) return tell('lpMsg', `Could not read what was ordered before: ${error.message}`)
  const names = new Map(stores.data.map(({ id, name }) => [id, name]))
  // The last order of each part, by normalized part number. An order that this van brings is preferred to those that a driver brings.
  const chosen = new Map<string, EarlierOrder>()
  // Earlier orders from stores that no driver serves, by normalized part number: how many orders (`n`), and how many units in all (`total`).
  const ordersOfPart = new Map<string, { n: number; total: number }>()
  for (const row of data as unknown as EarlierOrder[]) {
    const key = keyOf(row.raw)
    const there = chosen.get(key)
    if (!there || (row.mine === there.mine ? row.when > there.when : row.mine)) chosen.set(key, row)
    const { n, total } = ordersOfPart.get(key) ?? { n: 0, total: 0 }
    if (row.n > 0) ordersOfPart.set(key, { n: n + Number(row.n), total: total + Number(row.total ?? 0) })
  }
  for (const [key, { n, total }] of ordersOfPart) USUAL.set(key, total / n)
  PREV = [...chosen].map(([key, { raw, qty, when, account_id, mine }]) => ({
    key,
    part_no: canonOf(raw),
    // Delivery accounts get their goods from a driver. Their names are left out, because they would read as demand for this van.
    note: mine
      ? [names.get(account_id), tidy(Number(qty ?? 0)), weeksAgo(when)].filter(Boolean).join(', ')
      : 'delivery accounts only',
  }))
  tell('lpMsg', '')
}

/** A store that has a part on its shelf: its name, and the day of its next call. */
interface StoreShelf {
  store: string
  day: string
  /** The part's stock level on the store's shelf; null if none is set. */
  par: number | null
  /** Whether a driver brings the store its orders. */
  isDelivery: boolean
}

/** Sorts stores by the day of their next call, and those of one day by name. */
const byCall = (a: StoreShelf, b: StoreShelf) =>
  a.day === b.day ? Number(a.store > b.store) - Number(a.store < b.store) : a.day < b.day ? -1 : 1
/** For instance “Main Street Motors (Fri, 10/2, stock level 6)”. */
const stockedNote = ({ store, day, par, isDelivery }: StoreShelf) =>
  `${store} (${[dayWord(day), par !== null && `stock level ${tidy(par)}`, isDelivery && 'delivery account'].filter(Boolean).join(', ')})`

/** Reads the calls from today to the day `through`, and the shelves of their stores. */
async function readComing(through: string) {
  const [stores] = await Promise.all([readStores(), waitBriefly(planAhead(page.TERR!.id))])
  const ids = stores.data.map(({ id }) => id)
  const [calls, settings, territory] = await Promise.all([
    forIds(ids, some =>
      rnFetchAll(() =>
        client
          .from('rn_planned_calls')
          .select('account_id, planned_on')
          .in('account_id', some)
          .eq('status', 'planned')
          .gte('planned_on', rnToday())
          .lte('planned_on', through),
      ),
    ),
    forIds(ids, some =>
      rnFetchAll(
        () => client.from('rn_account_settings').select('account_id, is_delivery').in('account_id', some),
        'account_id',
      ),
    ),
    client.from('rn_territory_settings').select('delivery_mode').eq('territory_id', page.TERR!.id).maybeSingle(),
  ])
  // The stores that a driver serves. In a territory without drivers there are none: its van brings the orders of all stores.
  const driven = new Set(
    settings.data
      .filter(({ is_delivery }) => is_delivery && territory.data?.delivery_mode === 'rep_orders')
      .map(({ account_id }) => account_id),
  )
  // The day of the next call at each store, by the store's id.
  const firstCalls = new Map<string, string>()
  for (const { account_id, planned_on } of calls.data)
    if (!(firstCalls.get(account_id)! <= planned_on)) firstCalls.set(account_id, planned_on)
  const shelves = await forIds([...firstCalls.keys()], some =>
    rnFetchAll(() =>
      client.from('rn_account_products').select('account_id, part_no, par').in('account_id', some).eq('active', true),
    ),
  )
  const error = [stores, calls, settings, territory, shelves].find(answer => answer.error)?.error
  return { stores, driven, first: firstCalls, shelves, error }
}

/** Counts the readings of the calls ahead: only the last one is shown. */
let lastRequest = 0

export async function loadComing(): Promise<void> {
  const through = throughDay()
  const request = ++lastRequest
  if (COMING?.through === through) return
  tell('lpMsg', 'Reading the calendar…', 'busy')
  // `driven`: the ids of stores that a driver serves. `firstCalls`: the day of the next call at each store.
  const { stores, driven, first: firstCalls, shelves, error } = await readComing(through)
  if (request !== lastRequest) return
  if (error) {
    COMING = null
    return tell('lpMsg', `Could not read the calendar: ${error.message}`)
  }
  const names = new Map(stores.data.map(({ id, name }) => [id, name]))
  // The parts on the shelves of the stores that are called on, by normalized part number. `who`: the stores that have the part on their shelf.
  const parts = new Map<string, { part_no: string; who: StoreShelf[] }>()
  for (const { account_id, part_no, par } of shelves.data) {
    const part = parts.get(keyOf(part_no)) ?? { part_no: canonOf(part_no), who: [] }
    part.who.push({
      store: names.get(account_id) ?? '',
      day: firstCalls.get(account_id)!,
      par: par === null ? null : Number(par),
      isDelivery: driven.has(account_id),
    })
    parts.set(keyOf(part_no), part)
  }
  COMING = {
    through,
    rows: [...parts].map(([key, { part_no, who }]) => ({
      key,
      part_no,
      note: who.sort(byCall).map(stockedNote).join('; '),
    })),
  }
  tell(
    'lpMsg',
    firstCalls.size
      ? `${counted(firstCalls.size, 'call')} on the calendar through ${dayWord(through)} — ${counted(parts.size, 'part')} on their cards.`
      : `No calls on the calendar through ${dayWord(through)}. Move the Through date, or plan the week on the Calendar tab.`,
    'busy',
  )
}

/** The parts of the list that was chosen in the part picker. Null while that list has not been read, or could not be. */
export function pickPool(mode: Pool): PoolRow[] | null {
  if (mode === 'previous') return PREV
  if (mode === 'coming') return COMING && COMING.rows
  if (mode === 'available') {
    const moved = (at: string | null) => (at ? `last moved ${rnIsoOf(new Date(at))}` : '')
    return page.HAND.map(({ part_no, last_moved }) => ({ key: keyOf(part_no), part_no, note: moved(last_moved) }))
  }
  return allProducts().map(({ part_no, caseQty }) => ({
    key: keyOf(part_no),
    part_no,
    note: caseQty ? `${tidy(caseQty)}/case` : '',
  }))
}
