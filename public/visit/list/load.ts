// What the list reads. Everything that the address decides has left before the territory is known.
import { forIds, isLive, rnFetchAll, rnSoldSince, type Row } from '../../data/index.ts'
import { client, early, newest } from '../../page/index.ts'
import { isHanded, rnInternalRead } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'
import { keyOf, loadCanon } from '../catalogue.ts'
import { page, type PastVisit } from '../state.ts'

export type Arrived = Pick<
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
> & { doc: Doc | null }
type Doc = Pick<
  Row<'rn_invoices'>,
  'id' | 'document_no' | 'kind' | 'status' | 'signed_at' | 'signed_on_paper' | 'delivered_at'
>

/** Special orders that have come in for the territory's stores, and whose paper nobody has signed. */
export let ARRIVED_ALL: Arrived[] = []

/** Paper that this login has raised, and that other paper of its call has made too much. */
export type News = Pick<
  Row<'rn_invoices'>,
  'id' | 'account_id' | 'kind' | 'document_no' | 'status' | 'signed_at' | 'pulled_at'
>
export let NEWS: News[] = []
const readNews = () =>
  client
    .from('rn_invoices')
    .select('id, account_id, kind, document_no, status, signed_at, pulled_at')
    .eq('unread_by', page.ME!.id!)
    .order('created_at')
    .limit(20)

/** What the list lacks because it was never read, and why. */
export let LIST_UNREAD: string | null = null
/** All of it has answered, from the device's copy perhaps, or is being read: begun anew meanwhile it would keep waiting whoever waits for it. */
export let isListWhole = true
/** Accounts that a territory keeps for itself and nobody calls on: old ones are still there. */
let UNCALLED = new Set<string>()

/** The territory's stores, those of all stores that are somebody's own, and retired ones with a call in progress. */
export const readAccounts = early((territory: string) =>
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

export async function loadStock(): Promise<void> {
  const place = page.STOCK_LOC
  if (!place) return
  const [answer] = await Promise.all([
    rnFetchAll(
      () => client.from('rn_stock_on_hand').select('part_no, on_hand, known').eq('location_id', place),
      ['location_id', 'part_no'],
    ),
    loadCanon(),
  ])
  const { data, error } = answer
  // What the van held when it was last asked is better than nothing.
  if (error) return
  if (isLive(answer)) rnSoldSince.forget()
  page.IS_NEW_VAN = !data.length
  // Two spellings of one product are one balance.
  const known = new Set(data.filter(row => row.known).map(({ part_no }) => keyOf(part_no)))
  page.AVAIL = new Map([...known].map(key => [key, 0]))
  for (const { part_no, on_hand } of data) {
    const key = keyOf(part_no)
    if (known.has(key)) page.AVAIL.set(key, page.AVAIL.get(key)! + (Number(on_hand) || 0))
  }
}

async function readArrived(ids: string[]): Promise<Arrived[] | null> {
  const orders = await forIds(ids, some =>
    rnFetchAll(() =>
      client
        .from('rn_special_orders')
        .select(
          `id, account_id, part_no, description, qty, fulfilled_at, loaded_at, van_id, invoiced_at, invoice_id,
          rn_invoices(id, document_no, kind, status, signed_at, signed_on_paper, delivered_at)`,
        )
        .in('account_id', some)
        .eq('status', 'fulfilled')
        .is('refused_at', null),
    ),
  )
  if (orders.error) return null
  const isDone = (doc: Doc | null) => !doc || doc.status === 'void' || isHanded(doc)
  return orders.data
    .map(({ rn_invoices: doc, ...order }) => ({ ...order, doc }))
    .filter(({ invoiced_at, doc }) => !invoiced_at || !isDone(doc))
    .sort((a, b) => (a.fulfilled_at ?? '').localeCompare(b.fulfilled_at ?? ''))
}

const readStores = (ids: string[]) =>
  Promise.all([
    forIds(ids, some =>
      rnFetchAll(() =>
        client.from('rn_account_products').select('*').in('account_id', some).eq('active', true).order('sort'),
      ),
    ),
    forIds(ids, some =>
      rnFetchAll(() =>
        client
          .from('rn_recent_visits')
          .select('id, account_id, visit_date, week_ending, status, updated_at, unread, calls')
          .in('account_id', some)
          .order('visit_date', { ascending: false }),
      ),
    ),
    readArrived(ids),
  ])

async function read() {
  isListWhole = true
  // A request leaves once somebody waits for it.
  const told = Promise.resolve(readNews())
  // Read anew, the territory mostly has the stores that it had.
  const known = page.ACCTS.map(({ id }) => id)
  const asked = known.length ? readStores(known) : null
  const [[stores, kinds, begun]] = await Promise.all([readAccounts(page.TERR!.id), loadCanon()])
  const own = (isCalled: boolean) =>
    new Set(
      kinds.data
        .filter(({ internal_kind }) => (internal_kind === 'writeoff') === isCalled)
        .map(({ account_id }) => account_id),
    )
  if (!kinds.error) UNCALLED = own(false)
  const retired = begun.data?.map(store => ({ ...store, isRetired: true }))
  const called = stores.data && [
    ...stores.data.filter(({ id }) => !UNCALLED.has(id)),
    ...(retired ?? page.ACCTS.filter(({ isRetired }) => isRetired)),
  ]
  const ids = (called ?? page.ACCTS).map(({ id }) => id)
  const [shelves, visits, arrived] = await (asked && ids.join() === known.join() ? asked : readStores(ids))
  return { stores, called, writeoffs: own(true), kinds, shelves, visits, arrived, news: (await told).data }
}

const unread = (what: string, { error }: { error: { message: string } | null }, isKnown: boolean) =>
  error && !isKnown ? `Could not read ${what}: ${error.message}` : null

/** What could not be read stays as it was last known. */
export const loadList = newest(read, ({ stores, called, writeoffs, kinds, shelves, visits, arrived, news }) => {
  if (called) page.ACCTS = called
  if (!kinds.error) page.THROW = writeoffs
  if (!shelves.error) {
    page.SHELVES = grouped(shelves.data, ({ account_id }) => account_id)
    page.SHELVES_LOADED = true
  }
  if (!visits.error) {
    page.VISITS_BY = grouped(visits.data as PastVisit[], ({ account_id }) => account_id)
    page.VISITS_LOADED = true
  }
  if (arrived) ARRIVED_ALL = arrived
  if (news) NEWS = news
  LIST_UNREAD =
    unread('the accounts', stores, page.ACCTS.length > 0) ??
    unread('the shelves', shelves, page.SHELVES_LOADED) ??
    unread('the visits', visits, page.VISITS_LOADED)
  isListWhole = !!arrived && [stores, kinds, shelves, visits].every(({ error }) => !error)
})
