// Decides whether somebody may use a page, and which territory the page shows.
import { rnFetchAll, type ReadError } from '../data/index.ts'
import {
  rnCanWork,
  rnIsAdmin,
  rnLevel,
  rnMyTerritories,
  rnNav,
  rnPickTerritory,
  rnToday,
  rnViewUrl,
  type Profile,
  type Reason,
  type Territory,
} from '../session/index.ts'
import { html, type Markup } from '../theme/index.ts'
import { client } from './client.ts'
import { noAccess, startLater } from './start.ts'

/** The role of a login, as its profile names it. */
type Role = string | null | undefined

/** Whether the person works at a store. */
export const isOfStore = (role: Role): boolean => ['manager', 'advisor', 'parts'].includes(role ?? '')

/** People who work at a store have one page, `history.html`. Answers whether this person was sent there. */
export function sentToStorePage(role: Role): boolean {
  if (!isOfStore(role)) return false
  location.replace('history.html')
  return true
}

export const yourLogin = (role: Role): Markup => html`Your login is <b>${role ?? 'unknown'}</b>.`

/** Whether this login may use a page for reps. If not, the person is sent to the page for stores, or reads `words`, which say why. */
export function mayUseRepPage(role: Role, words: Markup | string): boolean {
  if (sentToStorePage(role)) return false
  if (rnCanWork(role)) return true
  noAccess(html`<p>${words}</p><p><a class="btn" href="app.html">Back</a></p>`)
  return false
}

/** A territory's stores, without those that are retired. */
export const readStores = (territory: string) =>
  rnFetchAll(
    () =>
      client.from('accounts').select('id, name, distributor_id').eq('territory_id', territory).is('archived_at', null),
    ['name', 'id'],
  )

export const readTerritories = () => client.from('territories').select('id, name').order('name')

/** The warehouse that is in use. */
export const readWarehouse = () =>
  client.from('rn_stock_locations').select('id, name').eq('kind', 'warehouse').eq('active', true).limit(1).maybeSingle()

/** Who covers which territory besides their own, now or earlier. */
export const readCoverage = () =>
  rnFetchAll(() =>
    client
      .from('role_assignments')
      .select('person_id, person_name, role, scope_kind, scope_id, starts_on, ends_on')
      .eq('scope_kind', 'territory')
      .lte('starts_on', rnToday()),
  )

/** Whether only other people cover this territory. Everybody can read its name, but not its stores: without this check it would look empty. */
export async function isOthersTerritory(
  territory: string,
  { id, role, territory_id }: Partial<Profile>,
): Promise<boolean> {
  if (rnIsAdmin(role) || territory === territory_id) return false
  const [seesAllAnswer, coverAnswer] = await Promise.all([
    client.rpc('rn_can', { cap: 'see_all_territories' }, { get: true }),
    client
      .from('role_assignments')
      .select('ends_on')
      .match({ person_id: id, role, scope_kind: 'territory', scope_id: territory })
      .lte('starts_on', rnToday()),
  ])
  return (
    seesAllAnswer.data === false &&
    !coverAnswer.error &&
    !coverAnswer.data.some(({ ends_on }) => !ends_on || ends_on >= rnToday())
  )
}

/** Says that others cover this territory. `done`: what they do there, for instance "its calls are planned". */
export const sayNotYours = (name: string, done: string, page: string): void =>
  noAccess(
    html`<p>Territory ${name} is not one of yours: ${done} by whoever covers it.</p>
    <p><a class="btn" href="${page}">Back</a></p>`,
    'Not your territory',
  )

/** Why a person is asked to pick a territory: the territory in the link doesn't exist, or the login is above all territories, or has none. */
export const whyAsked = (role: Role, wanted: string | null | undefined): Reason =>
  wanted ? 'lost' : rnLevel(role) === 'distributor' ? 'above' : 'loose'

/** How a page asks which territory to show. */
interface TerritoryQuestion {
  /** The page's own file, which opens again with the territory that was picked. */
  page: string
  /** Begins the sentence “… — pick one to work in.”, for instance with “The dashboard reads one territory”. */
  what: string
  /** Says that the territories could not be read, on a page that has its own place for such a message. */
  unread?: (why: string) => void
}

/** Draws the tabs, and answers the wanted territory. Null when the person is asked to pick one, or when the territories could not be read. */
export async function settleTerritory(
  { role, territory_id }: Partial<Profile>,
  wanted: string | null | undefined,
  { page, what, unread = why => startLater('the territories', why) }: TerritoryQuestion,
  reading: PromiseLike<{ data: Territory[] | null; error: ReadError | null }> = readTerritories(),
): Promise<Territory | null> {
  const { data, error } = await reading
  const territory = data?.find(({ id }) => id === wanted) ?? null
  rnNav(page, role, territory?.id, territory_id)
  if (error) unread(error.message)
  else if (!territory) {
    const mine = await rnMyTerritories(client, data ?? [], role, territory_id)
    rnPickTerritory(mine.length ? mine : (data ?? []), page, what, whyAsked(role, wanted))
  }
  return territory
}

/** The territories of a page that shows either one of them or all. */
interface Scope {
  /** All territories of the distributor. */
  TERRS: Territory[]
  /** The territories whose stores this login can read, and its own. */
  MYTERRS: Territory[]
  /** The territory that the page shows; null while it shows all of them. */
  TERR: Territory | null
  /** Whether the page shows every territory. */
  ORG: boolean
}

/** What a page calls all of its territories: people who work only some of them read "your territories". */
export const scopeWords = ({ TERRS, MYTERRS }: Pick<Scope, 'TERRS' | 'MYTERRS'>): string =>
  MYTERRS.length < TERRS.length ? 'your territories' : 'every territory'

/**
 * Draws the tabs, and answers the wanted territory. Without a wanted one, people at the distributor's level get all territories, and people with a
 * single territory get that. Null when the person is asked to pick one, or when the territories could not be read.
 */
export async function settleScope(
  { role, territory_id, distributor_id }: Partial<Profile>,
  wanted: string | null | undefined,
  { page, what }: Omit<TerritoryQuestion, 'unread'>,
): Promise<Scope | null> {
  const readingTerritories = Promise.resolve(
    client.from('territories').select('id, name').eq('distributor_id', distributor_id!).order('name'),
  )
  const myTerritories = rnMyTerritories(
    client,
    readingTerritories.then(({ data }) => data ?? []),
    role,
    territory_id,
  )
  const { data: TERRS, error } = await readingTerritories
  if (error) {
    startLater('the territories', error.message)
    return null
  }
  const MYTERRS = await myTerritories
  const inAddress = TERRS.find(({ id }) => id === wanted) ?? null
  const ORG = !inAddress && rnLevel(role) === 'distributor'
  const TERR = inAddress ?? (ORG ? null : onlyTerritory(MYTERRS))
  rnNav(page, role, TERR?.id, territory_id)
  if (TERR || ORG) return { TERRS, MYTERRS, TERR, ORG }
  rnPickTerritory(MYTERRS.length ? MYTERRS : TERRS, page, what, whyAsked(role, wanted))
  return null
}

/**
 * The only territory, or null. Somebody with just one isn't asked, and its id joins the address, so that Back doesn't lead to the question either.
 */
function onlyTerritory([only, ...others]: Territory[]): Territory | null {
  if (!only || others.length) return null
  history.replaceState(history.state, '', rnViewUrl({ t: only.id }))
  return only
}
