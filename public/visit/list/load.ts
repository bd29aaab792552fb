// Reads what the Visits list shows. The requests leave as soon as the page knows which territory is wanted, before it knows whether this login may
// see it.
import { forIds, isLive, NO_SIGNAL, rnFetchAll, rnSoldSince, type Row } from '../../data/index.ts'
import { client, early, newest } from '../../page/index.ts'
import { isHanded, rnInternalRead } from '../../session/index.ts'
import { device, grouped, parsed, whenIdle } from '../../theme/index.ts'
import { keyOf, loadCanon } from '../catalogue.ts'
import { page, type Arrival, type PastVisit, type ShelfRow, type Turndown } from '../state.ts'

/** A special order that has arrived, as the Visits list shows it. */
export type ListedArrival = Pick<
  Row<'rn_special_orders'>,
  | 'id'
  | 'account_id'
  | 'part_no'
  | 'description'
  | 'qty'
  | 'fulfilled_at'
  | 'loaded_at'
  | 'van_id'
  | 'invoiced_at'
  | 'invoice_id'
> & {
  /** The document that bills the special order; null if none does. */
  doc: Doc | null
  /** Set if the store doesn't want the goods. */
  turndown: Turndown | null
}
/** The document that bills a special order. */
type Doc = Pick<
  Row<'rn_invoices'>,
  'id' | 'document_no' | 'kind' | 'status' | 'signed_at' | 'signed_on_paper' | 'delivered_at'
>

/** Special orders that have arrived for the territory's stores, and that are on no paper yet, or on paper that isn't signed or handed over. */
export let ARRIVED_ALL: ListedArrival[] = []

/** Documents made by this login that other documents of the same call have made superfluous. They were voided, or bill too much. */
export type News = Pick<
  Row<'rn_invoices'>,
  'id' | 'account_id' | 'kind' | 'document_no' | 'status' | 'signed_at' | 'pulled_at'
>
/** Documents of this login that were voided or bill too much, because another one of the call bills the goods. The rep hasn't read that yet. */
export let NEWS: News[] = []

/** Says what could not be read of the Visits list, and why; null when nothing is missing. */
export let LIST_UNREAD: string | null = null
/**
 * False when a part of the Visits list could not be read: it is read again when the signal is back. True while the list is being read, so that it
 * isn't read twice.
 */
export let isListWhole = true
/**
 * Internal accounts for machines and promotional goods, which some territories still have from earlier. Nobody calls on them, so they aren't listed.
 */
let NOT_STORES = new Set<string>()

/**
 * Reads the territory's stores, which accounts of any territory are internal (the throw-away account, for instance), and the territory's retired
 * stores with a call in progress.
 */
const readAccounts = early((territory: string) =>
  Promise.all([
    client
      .from('accounts')
      .select('id, name, territory_id, distributor_id')
      .is('archived_at', null)
      .eq('territory_id', territory)
      .order('name'),
    rnInternalRead(client),
    client
      .from('rn_retired_in_progress')
      .select('id, name, territory_id, distributor_id')
      .eq('territory_id', territory)
      .order('name'),
  ]),
)

/** Resolves when the van's stock was read. A call that is opened before that waits for it. */
export let stockRead = Promise.resolve()

/** Reads what the van holds of each part. */
export const loadStock = (): Promise<void> => (stockRead = readStock())

async function readStock(): Promise<void> {
  const locationId = page.STOCK_LOC
  if (!locationId) return
  const [answer] = await Promise.all([
    rnFetchAll(
      () => client.from('rn_stock_on_hand').select('part_no, on_hand, known').eq('location_id', locationId),
      ['location_id', 'part_no'],
    ),
    loadCanon(),
  ])
  const { data, error } = answer
  // Without an answer the last known stock stays: it is better than nothing.
  if (error) return
  if (isLive(answer)) rnSoldSince.forget()
  page.IS_NEW_VAN = !data.length
  // A part may be listed under two spellings: its stock is the sum of both. If it was only ever sold from the van, nobody knows its stock (`known`).
  const knownKeys = new Set(data.filter(row => row.known).map(({ part_no }) => keyOf(part_no)))
  page.AVAIL = new Map([...knownKeys].map(key => [key, 0]))
  for (const { part_no, on_hand } of data) {
    const key = keyOf(part_no)
    if (knownKeys.has(key)) page.AVAIL.set(key, page.AVAIL.get(key)! + (Number(on_hand) || 0))
  }
}

/**
 * A store's arrived special orders that no document bills, as the Visits list knows them. A sheet uses them until it has read the store's special
 * orders itself.
 */
export const arrivalsFor = (account: string): Arrival[] =>
  ARRIVED_ALL.filter(({ account_id, invoice_id }) => account_id === account && !invoice_id).map(order => ({
    ...order,
    isHanded: false,
    billedElsewhere: null,
  }))

/**
 * Notes that special orders were turned down. The Visits list stops showing them, and the store's next sheet knows it at once, before it has read the
 * special orders itself.
 */
export function noteTurnedDown(all: { id: string }[], turndown: ListedArrival['turndown']): void {
  for (const order of ARRIVED_ALL) if (all.some(({ id }) => id === order.id)) order.turndown = turndown
}

/**
 * Takes a store's arrived special orders off the Visits list, because its paper has just been made. Without signal the list could not be read again.
 */
export function forgetArrivedAt(account: string): void {
  ARRIVED_ALL = ARRIVED_ALL.filter(({ account_id }) => account_id !== account)
}

/** Reads the special orders that have arrived for these stores (`ids`). Null if that failed. */
async function readArrived(ids: string[]): Promise<ListedArrival[] | null> {
  const orders = await forIds(ids, some =>
    rnFetchAll(() =>
      client
        .from('rn_special_orders')
        .select(
          `id, account_id, part_no, description, qty, fulfilled_at, loaded_at, van_id, invoiced_at, invoice_id,
          rn_invoices(id, document_no, kind, status, signed_at, signed_on_paper, delivered_at),
          rn_special_order_turndowns(status, requested_at)`,
        )
        .eq('rn_special_order_turndowns.status', 'requested')
        .in('account_id', some)
        .eq('status', 'fulfilled')
        .is('refused_at', null),
    ),
  )
  if (orders.error) return null
  const isDone = (doc: Doc | null) => !doc || doc.status === 'void' || isHanded(doc)
  return orders.data
    .map(({ rn_invoices: doc, rn_special_order_turndowns: turndowns, ...order }) => ({
      ...order,
      doc,
      turndown: turndowns[0] ?? null,
    }))
    .filter(({ invoiced_at, doc }) => !invoiced_at || !isDone(doc))
    .sort((a, b) => (a.fulfilled_at ?? '').localeCompare(b.fulfilled_at ?? ''))
}

/** The query for parts on shelves. The caller adds which stores. */
const shelfRows = () => client.from('rn_account_products').select('*')

/**
 * The ids of stores whose shelf was read alone after the request for all shelves had left: their shelves are newer than those in the answer for all.
 */
let readAlone = new Set<string>()

/**
 * Reads the shelves of all stores together, so that the device has a copy of them for calls without signal. A copy answers only the same request, so
 * a sheet without signal sends this one, too.
 */
const loadShelves = newest(
  (ids: string[]) => {
    readAlone = new Set()
    return forIds(ids, some => rnFetchAll(() => shelfRows().in('account_id', some).eq('active', true).order('sort')))
  },
  ({ data, error }, ids) => {
    if (error) isListWhole = false
    const found = grouped(data, ({ account_id }) => account_id)
    for (const id of error ? [] : ids) if (!readAlone.has(id)) keepShelf(id, found.get(id) ?? [])
  },
)

/** Puts a store's shelf onto `page`. `account`: the store's id. */
function keepShelf(account: string, shelf: ShelfRow[]): void {
  page.SHELVES.set(account, shelf)
  page.SHELF_SIZES.set(account, shelf.length)
}

/** Resolves when the device has a copy of all shelves, or could not get one. */
export let shelvesCopied: Promise<unknown> = Promise.resolve()

/** Copies the stores' shelves to the device once nothing else loads. If that is asked for again before, the shelves are still read only once. */
function copyShelves(ids: string[]): void {
  const mine: Promise<unknown> = (shelvesCopied = whenIdle().then(() =>
    mine === shelvesCopied ? loadShelves(ids) : shelvesCopied,
  ))
}

/** Reads a store's shelf. Without signal, the last copy of all shelves has to do. Answers why nothing is known of it, or null. */
export async function readShelf(account: string): Promise<string | null> {
  const answer = await rnFetchAll(() => shelfRows().eq('account_id', account).eq('active', true).order('sort'))
  if (isLive(answer)) {
    readAlone.add(account)
    keepShelf(account, answer.data)
  } else {
    await storesRead
    if (!page.SHELVES.has(account)) await loadShelves(page.ACCTS.map(({ id }) => id))
  }
  if (page.SHELVES.has(account)) return null
  // If the signal went while all shelves were being read, their copy lacks this store's. `answer` may still be an older copy of this shelf alone.
  if (!answer.error) keepShelf(account, answer.data)
  return answer.error?.message ?? null
}

/** Under this name the device keeps the id of the territory that the Visits list showed last, followed by the ids of that territory's stores. */
const STORES_KEY = 'rn.stores'
/**
 * The ids of the stores that the territory's list had last on this device; '' if the last list was another territory's. By these ids, the stores'
 * calls can be requested before the stores are read.
 */
const storesOf = (territory: string): string => {
  const [of, ...ids] = device.read(STORES_KEY)?.split(' ') ?? []
  return of === territory ? ids.join(' ') : ''
}

/** Splits a `list` of stores, which is one text with blanks between the ids. */
const idsOf = (list: string) => list.split(' ').filter(Boolean)

/** Reads the latest calls of the stores in `list`, and all open ones. */
const readCalls = early((list: string) =>
  forIds(idsOf(list), some =>
    rnFetchAll(() =>
      client
        .from('rn_recent_visits')
        .select('id, account_id, visit_date, week_ending, status, updated_at, unread, calls')
        .in('account_id', some)
        .order('visit_date', { ascending: false }),
    ),
  ),
)

/**
 * Reads what only the Visits list shows of its stores: arrived special orders, the sizes of their shelves, and documents that other documents have
 * made superfluous. `list`: the ids of these stores, as one text. `me`: this login's id.
 */
const readMarks = early((list: string, me: string) =>
  Promise.all([
    readArrived(idsOf(list)),
    forIds(idsOf(list), some =>
      rnFetchAll(() => client.from('rn_shelf_sizes').select('*').in('account_id', some), 'account_id'),
    ),
    client
      .from('rn_invoices')
      .select('id, account_id, kind, document_no, status, signed_at, pulled_at')
      .eq('unread_by', me)
      .order('created_at')
      .limit(20),
  ]),
)

let resolveStoresRead = () => {}
/** Resolves when the territory's stores and their calls were read for the first time. */
export let storesRead = Promise.resolve()

/**
 * Sends the requests for the Visits list before it is known whether this login may see the territory. The slowest go first. `isForSheet`: the page
 * opens at a store, so what only the list shows can wait.
 */
export function beginList(territory: string, isForSheet: boolean): void {
  storesRead = new Promise(done => {
    resolveStoresRead = done
  })
  const known = storesOf(territory)
  if (known) readCalls.begin(known)
  readAccounts.begin(territory)
  if (known && !isForSheet) readMarks.begin(known, page.ME!.id!)
}

/**
 * The ids of the stores on the Visits list or, before it is read, of those that it had last on this device. Mostly they are still the same, so their
 * calls can be requested at once.
 */
const listedStores = () => page.ACCTS.map(({ id }) => id).join(' ') || storesOf(page.TERR!.id)

/** Reads the territory's stores and their calls. `isForList`: the Visits list shows next, and not only a sheet. */
async function readListed(isForList: boolean) {
  isListWhole = true
  // The ids of the stores on the list or, before it is read, of those that it had last on this device. One text, with blanks between.
  const known = listedStores()
  // The calls of the stores that are known so far. If the list turns out to have other stores, their calls are requested below.
  const asked = known ? readCalls(known) : null
  const [stores, internalKinds, retiredRead] = await readAccounts(page.TERR!.id)
  // The ids of internal accounts: with `isCalled`, those on which reps write goods off; else the others, which aren't listed.
  const internalAccounts = (isCalled: boolean) =>
    new Set(
      internalKinds.data
        .filter(({ internal_kind }) => (internal_kind === 'writeoff') === isCalled)
        .map(({ account_id }) => account_id),
    )
  if (!internalKinds.error) NOT_STORES = internalAccounts(false)
  const retired = retiredRead.data?.map(store => ({ ...store, isRetired: true }))
  const storesToList = stores.data && [
    ...stores.data.filter(({ id }) => !NOT_STORES.has(id)),
    ...(retired ?? page.ACCTS.filter(({ isRetired }) => isRetired)),
  ]
  const ids = (storesToList ?? page.ACCTS).map(({ id }) => id).join(' ')
  // If the list has other stores than this device knew, their arrived special orders and the sizes of their shelves are requested here, together with
  // their calls.
  if (isForList && ids !== known) readMarks.begin(ids, page.ME!.id!)
  const visits = await (asked && ids === known ? asked : readCalls(ids))
  return { stores, storesToList, writeoffs: internalAccounts(true), internalKinds, visits }
}

/** Says why something could not be read. Null if it was read, or if the page knows it from before (`isKnown`). */
const whyUnread = (what: string, { error }: { error: { message: string } | null }, isKnown: boolean) =>
  error && !isKnown ? `Could not read ${what}: ${error.message}` : null

/** Reads the stores and their calls, which is all that a sheet needs of the Visits list. What can't be read stays as it was. */
export const loadStores = newest(readListed, ({ stores, storesToList, writeoffs, internalKinds, visits }) => {
  if (storesToList) page.ACCTS = storesToList
  if (!internalKinds.error) page.THROW = writeoffs
  device.write(STORES_KEY, [page.TERR!.id, ...page.ACCTS.map(({ id }) => id)].join(' '))
  if (!visits.error) {
    page.VISITS_BY = grouped(visits.data as PastVisit[], ({ account_id }) => account_id)
    page.VISITS_LOADED = true
  }
  LIST_UNREAD =
    whyUnread('the accounts', stores, page.ACCTS.length > 0) ?? whyUnread('the visits', visits, page.VISITS_LOADED)
  isListWhole = [stores, internalKinds, visits].every(({ error }) => !error)
  resolveStoresRead()
})

/** Under this key the device keeps `PRICE_MARKS`. */
const PRICE_MARKS_KEY = 'rn.priceMarks'
/** For each store, by its id: a number that changes when the prices of its shelf do. Without signal these are the last that were read. */
export let PRICE_MARKS = parsed<Record<string, number | null>>(device.read(PRICE_MARKS_KEY)) ?? {}

/**
 * Puts onto the page what `readMarks` has read: arrived special orders, the sizes of the shelves, and documents that other documents have made
 * superfluous. `ids`: the ids of the territory's stores, as one text.
 */
const showMarks = newest(
  async (ids: string, asked: ReturnType<typeof readMarks>) => {
    const marks = await asked
    // Without signal, the device's copy of the shelves tells how many parts each store carries.
    if (marks[1].error?.message === NO_SIGNAL) await loadShelves(idsOf(ids))
    return marks
  },
  ([arrived, sizes, news]) => {
    if (!sizes.error) {
      const ids = page.ACCTS.map(({ id }) => id)
      // How many parts each store's shelf carries, by the store's id.
      const lines = new Map(sizes.data.map(size => [size.account_id, size.lines]))
      page.SHELF_SIZES = new Map(ids.map(id => [id, lines.get(id) ?? 0]))
      PRICE_MARKS = { ...PRICE_MARKS, ...Object.fromEntries(sizes.data.map(size => [size.account_id, size.prices])) }
      device.write(PRICE_MARKS_KEY, JSON.stringify(PRICE_MARKS))
      copyShelves(ids)
    }
    if (arrived) ARRIVED_ALL = arrived
    if (news.data) NEWS = news.data
    LIST_UNREAD ??= whyUnread('the shelves', sizes, page.SHELF_SIZES.size > 0)
    isListWhole &&= !!arrived && !sizes.error
  },
)

/** Reads what only the Visits list shows of its stores, such as the special orders that have arrived (`readMarks`). */
export function loadMarks(): Promise<void> {
  const ids = listedStores()
  return showMarks(ids, readMarks(ids, page.ME!.id!))
}

/** Reads all that the Visits list shows of the territory. */
export async function loadList(): Promise<void> {
  // The ids of the territory's stores, as this device knows them so far.
  const known = listedStores()
  const asked = known ? readMarks(known, page.ME!.id!) : null
  await loadStores(true)
  await (asked && listedStores() === known ? showMarks(known, asked) : loadMarks())
}
