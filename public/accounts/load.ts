// Reads what the page shows: the list of accounts first, then, in the background, what their records are filled from.
import { batches, isLive, RN_DATA, rnFetchAll } from '../data/index.ts'
import { client, early, newest } from '../page/index.ts'
import { partLayers, rnSetWeekEnd } from '../session/index.ts'
import { $, assign, whenIdle } from '../theme/index.ts'
import { accountWith, changed, DETAILS, isDistributor, noteMissing, page, type Detail } from './state.ts'
import { showing } from './views.ts'

/** Reads the territory's requests for new accounts: those that wait, and those that were declined. */
export const askRequests = (territory = page.TERR!.id) =>
  client
    .from('rn_account_requests')
    .select('id, name, status, requested_at, requested_by, declined_at, decline_reason, account_no')
    .eq('territory_id', territory)
    .in('status', ['requested', 'declined'])
    .order('requested_at')

/** Requests all that the list of accounts is drawn from: accounts, settings, price lists, account types and requests for new accounts. */
export const readList = early((territory: string) =>
  Promise.all([
    rnFetchAll(() =>
      client.from('accounts').select('id, name, territory_id, distributor_id, archived_at').order('name'),
    ),
    rnFetchAll(() => client.from('rn_account_settings').select('*'), 'account_id'),
    client.from('rn_price_lists').select('id, name').order('name'),
    client.from('rn_account_types').select('id, name, sort').order('sort').order('name'),
    askRequests(territory),
    client.from('rn_territory_price_lists').select('price_list_id').eq('territory_id', territory),
  ]),
)

/**
 * Reads and draws the list of accounts. When it resolves, their contacts, people and shelves are still being read. What could not be read stays as it
 * was.
 */
export const loadList = newest(
  () => readList(page.TERR!.id),
  async ([accounts, settings, lists, types, requests, carried]) => {
    if (!accounts.error) page.ALL = accounts.data
    page.UNREAD = page.ALL.length ? '' : (accounts.error?.message ?? '')
    page.CURRENT = accountWith(page.CURRENT?.id) ?? page.CURRENT
    page.ACCTS = page.ALL.filter(({ territory_id }) => territory_id === page.TERR?.id)
    page.ORPHANS = isDistributor() ? page.ALL.filter(({ territory_id }) => !territory_id) : []
    if (!settings.error) page.SETTINGS = new Map(settings.data.map(row => [row.account_id, row]))
    page.SETTINGS_READ ||= !settings.error
    noteMissing('the account settings', !page.SETTINGS_READ)
    noteMissing('the price lists', !!lists.error && !page.LISTS.length)
    page.LISTS = lists.data ?? page.LISTS
    page.CARRIED = carried.data?.map(({ price_list_id }) => price_list_id) ?? page.CARRIED
    page.ATYPES = types.data ?? page.ATYPES
    page.REQS = requests.data ?? page.REQS
    for (const read of Object.values(page.READ)) read.clear()
    page.LIST_READ = isLive(accounts) && isLive(settings) && !lists.error
    if (isLive(settings)) page.READ.settings = new Set(page.ALL.map(({ id }) => id))
    if (page.WANT_A && !showing()) {
      await changed('list')
      // The account that the address names opens first. What else the list needs, such as last calls, is read after that.
      void whenIdle().then(() => changed('read'))
    } else await changed('list', 'read')
    // The accounts' contacts, people and shelves are read last. What the list itself still lacks is requested before them.
    page.DETAIL_READY = readAllDetails()
    return isLive(accounts)
  },
)

/** Reads the accounts again, with their contacts, people and shelves, after a write that changes any of that. */
export async function loadAll(): Promise<void> {
  await loadList()
  await page.DETAIL_READY
}

/** The number of the latest reading of all contacts, people and shelves. An older reading stops as soon as a newer one has begun. */
let lastSweep = 0

/**
 * Reads the contacts, people and shelves of all accounts in the background, in batches. The list of accounts, or a record that somebody opens, never
 * has to wait for all of them.
 */
async function readAllDetails(): Promise<void> {
  const thisSweep = ++lastSweep
  $('sweeping').hidden = false
  // Without signal there is no reason to wait: the device's copies answer at once, and a record that is opening needs them.
  if (!RN_DATA.wasOffline) await whenIdle()
  const catalogue = readCatalogue()
  for (const some of batches([...page.ACCTS, ...page.ORPHANS].map(({ id }) => id))) {
    if (thisSweep === lastSweep) await readDetails(some)
  }
  await Promise.all([catalogue, distributorRules])
  if (thisSweep === lastSweep) $('sweeping').hidden = true
}

/** For each reading of accounts that is under way: the accounts that were saved after it was sent. Its answer is out of date for them. */
const outdatedReads = new Set<Set<string>>()

/** Tells that an account was just saved: answers that are still on their way are older than what the page knows of it now. */
export function noteAccountSaved(account: string): void {
  for (const written of outdatedReads) written.add(account)
  loadList.outdate()
}

/**
 * Requests contacts, people, shelves and costs of accounts. `list`: the ids of the accounts, separated by spaces. If the address names an account,
 * its data is requested as the page opens.
 */
export const askDetails = early((list: string) => {
  const accountIds = list.split(' ')
  return Promise.all([
    rnFetchAll(() => client.from('rn_account_contacts').select('*').in('account_id', accountIds).order('sort')),
    rnFetchAll(() =>
      client.from('rn_account_employees').select('*').in('account_id', accountIds).order('kind').order('sort'),
    ),
    rnFetchAll(() => client.from('rn_account_products').select('*').in('account_id', accountIds).order('sort')),
    rnFetchAll(
      () =>
        client.from('rn_account_pricing').select('account_id, part_no, container_cost').in('account_id', accountIds),
      ['account_id', 'part_no'],
    ),
  ])
})

/** Reads contacts, people, shelves and costs of accounts. `all`: their ids. What could not be read stays as it was. */
async function readDetails(all: string[]): Promise<void> {
  // Collects the accounts that are saved while the answer is on its way.
  const savedMeanwhile = new Set<string>()
  outdatedReads.add(savedMeanwhile)
  const [contacts, people, shelf, costs] = await askDetails(all.join(' '))
  outdatedReads.delete(savedMeanwhile)
  // The accounts for which the answer is not out of date.
  const accounts = all.filter(id => !savedMeanwhile.has(id))
  storeDetail('contacts', accounts, page.CONTACTS, contacts)
  storeDetail('people', accounts, page.EMPLOYEES, people)
  storeDetail('shelf', accounts, page.SHELVES, shelf)
  if (!costs.error) for (const [id, some] of byAccount(accounts, costs.data)) page.COSTS.set(id, some)
}

/** Reads what an account's record still lacks. Returns the first thing that could not be read this time either. */
export async function readMissing(account: string): Promise<Detail | undefined> {
  const lacks = (detail: Detail) => !page.READ[detail].has(account)
  await Promise.all([
    lacks('settings') && readSettings(account),
    (lacks('contacts') || lacks('people') || lacks('shelf')) && readDetails([account]),
  ])
  return DETAILS.find(lacks)
}

/** Reads again all that an account's record is filled from. Answers whether others have changed any of it. */
export async function readAgain(account: string): Promise<boolean> {
  const detailsNow = () =>
    JSON.stringify([page.SETTINGS, page.CONTACTS, page.EMPLOYEES, page.SHELVES].map(copies => copies.get(account)))
  const before = detailsNow()
  await Promise.all([readSettings(account), readDetails([account])])
  return detailsNow() !== before
}

async function readSettings(account: string): Promise<void> {
  // Collects the accounts that are saved while the answer is on its way.
  const savedMeanwhile = new Set<string>()
  outdatedReads.add(savedMeanwhile)
  const answer = await client.from('rn_account_settings').select('*').eq('account_id', account).maybeSingle()
  outdatedReads.delete(savedMeanwhile)
  if (!isLive(answer) || savedMeanwhile.has(account)) return
  page.READ.settings.add(account)
  if (answer.data) page.SETTINGS.set(account, answer.data)
}

/** The answer to a query for rows. `statusText` is "cached" if it is the device's copy. */
interface Answer<R> {
  data: R[]
  error: { message: string } | null
  statusText: string
}

/**
 * Puts the rows that were read into `copies`, one of the page's maps by account. Only an answer of the backend itself counts as read. `accounts`:
 * those to fill, without any that were saved while the answer was on its way: it is out of date for them.
 */
function storeDetail<R extends { account_id: string }>(
  detail: Detail,
  accounts: string[],
  copies: Map<string, R[]>,
  answer: Answer<R>,
): void {
  if (answer.error) return
  for (const [id, some] of byAccount(accounts, answer.data)) copies.set(id, some)
  for (const id of isLive(answer) ? accounts : []) page.READ[detail].add(id)
}

/** The rows by account. An account without rows gets an empty list. */
function byAccount<R extends { account_id: string | null }>(accounts: string[], rows: R[]): Map<string, R[]> {
  const found = new Map(accounts.map(id => [id, [] as R[]]))
  for (const row of rows) found.get(row.account_id ?? '')?.push(row)
  return found
}

const loadCatalogue = newest(
  () =>
    rnFetchAll(() =>
      client.from('rn_products').select('id, part_no, part_short, description, category, oem').order('part_no'),
    ),
  async answer => {
    if (answer.error) return
    // The products by exact part number, and by part number without leading zeros.
    const { exact, loose } = partLayers(answer.data)
    assign(page, { PRODUCTS: answer.data, PRODUCT_BY: exact, PRODUCT_LOOSE: loose })
    page.PRODUCTS_READ ||= isLive(answer)
    await changed('catalogue')
  },
)

/** The reading of the catalogue that is under way; null while there is none. */
let catalogueReading: Promise<void> | null = null

/** Reads the catalogue, or joins the reading that is already under way. */
export const readCatalogue = (): Promise<void> =>
  (catalogueReading ??= loadCatalogue().finally(() => {
    catalogueReading = null
  }))

/** Tells that a product was just saved: a reading that is under way may lack that, and is repeated. */
export const noteProductSaved = loadCatalogue.outdate

/** Resolves when the distributor's rules have been read, such as the day on which the weeks end. */
export let distributorRules: Promise<void> = Promise.resolve()

/**
 * Reads the distributor's rules, such as the usual markup, and which changes by this login need approval. They depend only on who has signed in, so
 * they are requested before the territory is known.
 */
export function readDistributorRules(): void {
  distributorRules = (async () => {
    const hasRight = async (cap: string) => (await client.rpc('rn_can', { cap }, { get: true })).data === true
    const [settings, mayApproveTerms, mayApproveIncentives] = await Promise.all([
      client
        .from('rn_distributor_settings')
        .select('default_markup, week_ends_on, spiff_approval')
        .eq('distributor_id', page.ME?.distributor_id ?? '')
        .maybeSingle(),
      hasRight('approve_term_change'),
      hasRight('approve_spiff_change'),
    ])
    page.TERM_HOLD = !mayApproveTerms
    page.TOKEN_HOLD = !mayApproveIncentives
    page.SPIFF_HOLD = !mayApproveIncentives && !!settings.data?.spiff_approval
    page.DEFAULT_MARKUP = Number(settings.data?.default_markup ?? page.DEFAULT_MARKUP)
    rnSetWeekEnd(settings.data?.week_ends_on, settings.error?.message)
  })().catch(() => {})
}
