// Who a page is for, and whose territory it shows.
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

type Role = string | null | undefined

/** Somebody who works at a store. */
export const isOfStore = (role: Role): boolean => ['manager', 'advisor', 'parts'].includes(role ?? '')

/** People of a store have one page, their history. Answers whether this login was led there. */
export function isLedToStore(role: Role): boolean {
  if (!isOfStore(role)) return false
  location.replace('history.html')
  return true
}

export const yourLogin = (role: Role): Markup => html`Your login is <b>${role ?? 'unknown'}</b>.`

/** Answers whether this login goes on here; else it is led on, or reads why not. */
export function isForReps(role: Role, words: Markup | string): boolean {
  if (isLedToStore(role)) return false
  if (rnCanWork(role)) return true
  noAccess(html`<p>${words}</p><p><a class="btn" href="app.html">Back</a></p>`)
  return false
}

/** The stores that a territory calls on. */
export const readStores = (territory: string) =>
  rnFetchAll(
    () =>
      client.from('accounts').select('id, name, distributor_id').eq('territory_id', territory).is('archived_at', null),
    ['name', 'id'],
  )

export const readTerritories = () => client.from('territories').select('id, name').order('name')

/** The one that is in use. */
export const readWarehouse = () =>
  client.from('rn_stock_locations').select('id, name').eq('kind', 'warehouse').eq('active', true).limit(1).maybeSingle()

/** Who oversees which territory beside their own, by now or before. */
export const readCoverage = () =>
  rnFetchAll(() =>
    client
      .from('role_assignments')
      .select('person_id, person_name, role, scope_kind, scope_id, starts_on, ends_on')
      .eq('scope_kind', 'territory')
      .lte('starts_on', rnToday()),
  )

/** Everybody reads the names of all territories, but of what is in them only those that they cover: to anybody else a full one looks empty. */
export async function isOthers(territory: string, { id, role, territory_id }: Partial<Profile>): Promise<boolean> {
  if (rnIsAdmin(role) || territory === territory_id) return false
  const [every, covered] = await Promise.all([
    client.rpc('rn_can', { cap: 'see_all_territories' }, { get: true }),
    client
      .from('role_assignments')
      .select('ends_on')
      .match({ person_id: id, role, scope_kind: 'territory', scope_id: territory })
      .lte('starts_on', rnToday()),
  ])
  return every.data === false && !covered.error && !covered.data.some(({ ends_on }) => !ends_on || ends_on >= rnToday())
}

/** `done`: what is done there by somebody else. */
export const notYours = (name: string, done: string, page: string): void =>
  noAccess(
    html`<p>Territory ${name} is not one of yours: ${done} by whoever covers it.</p>
    <p><a class="btn" href="${page}">Back</a></p>`,
    'Not your territory',
  )

/** Why a login is asked for its territory. */
export const whyAsked = (role: Role, wanted: string | null | undefined): Reason =>
  wanted ? 'lost' : rnLevel(role) === 'distributor' ? 'above' : 'loose'

interface Asked {
  /** The page's own file, to which a choice leads back. */
  page: string
  /** Completes "… — pick one to work in." */
  what: string
  /** Says that nobody can tell yet, where the page has a place of its own for it. */
  unread?: (why: string) => void
}

/** The tabs, and the territory that is wanted; null where the person is asked which one, or has to wait. */
export async function settleTerritory(
  { role, territory_id }: Partial<Profile>,
  wanted: string | null | undefined,
  { page, what, unread = why => startLater('the territories', why) }: Asked,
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

/** What a page reports on that shows one territory or all of them. */
interface Scope {
  TERRS: Territory[]
  /** Those that this login works. */
  MYTERRS: Territory[]
  /** Nobody's while the page shows every territory. */
  TERR: Territory | null
  ORG: boolean
}

/** How a page calls all that it shows of them: somebody may work only some. */
export const scopeWords = ({ TERRS, MYTERRS }: Pick<Scope, 'TERRS' | 'MYTERRS'>): string =>
  MYTERRS.length < TERRS.length ? 'your territories' : 'every territory'

/** For pages that show those above the territories all of them. Null where the person is asked which one, or has to wait. */
export async function settleScope(
  { role, territory_id, distributor_id }: Partial<Profile>,
  wanted: string | null | undefined,
  { page, what }: Omit<Asked, 'unread'>,
): Promise<Scope | null> {
  const all = Promise.resolve(
    client.from('territories').select('id, name').eq('distributor_id', distributor_id!).order('name'),
  )
  const mine = rnMyTerritories(
    client,
    all.then(({ data }) => data ?? []),
    role,
    territory_id,
  )
  const { data: TERRS, error } = await all
  if (error) {
    startLater('the territories', error.message)
    return null
  }
  const MYTERRS = await mine
  const named = TERRS.find(({ id }) => id === wanted) ?? null
  const ORG = !named && rnLevel(role) === 'distributor'
  const TERR = named ?? (ORG ? null : onlyOne(MYTERRS))
  rnNav(page, role, TERR?.id, territory_id)
  if (TERR || ORG) return { TERRS, MYTERRS, TERR, ORG }
  rnPickTerritory(MYTERRS.length ? MYTERRS : TERRS, page, what, whyAsked(role, wanted))
  return null
}

/** Who works a single territory is asked nothing, and "back" does not lead to the question either. */
function onlyOne([only, ...others]: Territory[]): Territory | null {
  if (!only || others.length) return null
  history.replaceState(history.state, '', rnViewUrl({ t: only.id }))
  return only
}
