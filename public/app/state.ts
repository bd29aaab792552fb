// What the home page knows, as one record. Code that changes it calls `changed`, and the cards that show it redraw themselves.
import { isLive, type ReadResult, type Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import { RN_RECOVERY_LINK, rnParam, type GrantableRole, type Profile } from '../session/index.ts'
import type { OrgWeek, Rollup, TerritoryFigures } from './distributor/sums.ts'

export type Territory = Pick<Row<'territories'>, 'id' | 'name' | 'distributor_id'>
/** A store. `group_id`: the group through which some logins see it. `archived_at`: when it was retired; null while it is active. */
export type Store = Pick<Row<'accounts'>, 'id' | 'territory_id' | 'name' | 'group_id' | 'archived_at'>
/** Somebody with a login. `dealer_id`: the store that it belongs to, if it is a store's login. */
export type Person = Pick<
  Row<'profiles'>,
  'id' | 'name' | 'email' | 'role' | 'territory_id' | 'dealer_id' | 'distributor_id'
>
/** A territory (`scope_id`) that somebody oversees in a role, from one day to another. */
export type Assignment = Pick<
  Row<'role_assignments'>,
  'person_id' | 'person_name' | 'role' | 'scope_kind' | 'scope_id' | 'starts_on' | 'ends_on'
>

/** What the page reads about the distributor. `page.FAILED` names what could not be read. */
type OrgRead =
  | 'territories'
  | 'accounts'
  | 'profiles'
  | 'account settings'
  | 'territory settings'
  | 'vans'
  | 'distributor'
  | 'coverage'
  | 'grants'

export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** Whose Home the signed-in person has: that of the distributor, or of one territory. Null for people who don't work on this page. */
  LEVEL: null as 'distributor' | 'territory' | null,
  /** All territories of the distributor, sorted by name. */
  TERRS: [] as Territory[],
  /** Everybody whose login the signed-in person may see, sorted by name. */
  PROFS: [] as Person[],
  /** The stores of each territory, by its id. */
  ACCT_BY: new Map<string, Store[]>(),
  /** The settings of each store, by its id. */
  SETT_BY: new Map<string, Row<'rn_account_settings'>>(),
  /** The ids of the stores whose settings somebody has filled in. */
  CONFIGURED: new Set<string>(),
  /** The settings of each territory, by its id. */
  TERRSET: new Map<string, Row<'rn_territory_settings'>>(),
  /** The stock locations of the vans, by territory; null until they were read. */
  VANS: null as Map<string | null, { id: string }[]> | null,
  /** Who oversees which territory. */
  ASSIGNS: [] as Assignment[],
  /** Whether the signed-in person is a sales manager who may see every territory, not only those that they oversee. */
  SEES_ALL: false,
  /** The distributor's name. */
  ORG_NAME: '',
  /** What could not be read last time, or came from the device's copy. Nothing is saved that depends on it. */
  FAILED: new Set<OrgRead>(),
  /** The roles that the signed-in person may give to new logins. Empty until the server has answered. */
  GRANTABLE: [] as GrantableRole[],

  /** The distributor's figures by territory. Null until they were read. */
  ROLLUP: null as Map<string, TerritoryFigures> | null,
  /** Whether the last reading of the distributor's figures by territory failed. */
  IS_ROLLUP_UNREAD: false,
  /** Which check-ins are turned in, and what is paid out this week; null until it was read. */
  WEEK: null as OrgWeek | null,
  /** The stock locations, and how many parts each has. */
  PLACES: null as Pick<Rollup, 'locs' | 'hand'> | null,
  /** Calls whose goods a store has signed for on more than one document. */
  TWICE: [] as Rollup['twice'],
  /** How many requests wait for a decision; null until they were counted. */
  WAITING: null as number | null,
  /** How many of the three texts for stores (two cards on their page, and an e-mail) are written; null until they were counted. */
  TEXTS: null as number | null,

  /** The territory that an admin or manager has opened, to see it as its rep does. */
  VIEWING: null as Territory | null,
  /** The territory whose dialog was opened last. */
  EDITING: null as Territory | null,
  /** The login whose dialog is open; null for a new login, and while the dialog is closed. */
  LOGIN: null as Person | null,
  /** The territory that the address named (`t`) when the page was opened; null after the first `loadTerritories`. */
  WANT_T: rnParam('t'),
  /** Resolves when the calls of today are drawn. Home waits a moment for that before it is shown. */
  TODAY: Promise.resolve() as Promise<unknown>,
  /** Whether a view is being opened. Only one opens at a time. */
  OPENING: false,
  /** Whether the page was opened by the link for a forgotten password. */
  RECOVERING: RN_RECOVERY_LINK,
}

type Change =
  /** The person who came by a reset link has chosen a new password, or cancelled. */
  | 'recovered'
  /** Somebody has signed in, and territories, stores and people were read for them. */
  | 'arrival'
  /** Territories, stores and people were read: `distributor` for an admin or manager, `territory` for a rep. */
  | 'distributor'
  | 'territory'
  /** The territory that the signed-in person works on: their own, or the one that they have opened. */
  | 'place'
  | 'people'
  | 'roles'
  /** The distributor's figures by territory were read (`rollup`), or could not be read (`unread`). */
  | 'rollup'
  | 'unread'
  | 'waiting'
  | 'texts'
  /** What reps have requested was read. If the waiting requests were only counted, the event is `waiting`. */
  | 'requests'
  /** The admin has created a warehouse on this page. */
  | 'warehouse'
  /** The letterhead was saved on this page. */
  | 'letterhead'

export const { whenChanged, changed } = changes<Change>()

/** Keeps what a read answered; what could not be read stays as it was. */
export function keepAnswer<T>(read: OrgRead, answer: ReadResult & { data: T | null }, keep: (data: T) => void): void {
  if (isLive(answer)) page.FAILED.delete(read)
  else page.FAILED.add(read)
  if (!answer.error && answer.data) keep(answer.data)
}

/** The stores that are not retired. Retired ones don't count on the Accounts page either. */
export const notRetired = (stores: Store[] = []): Store[] => stores.filter(({ archived_at }) => !archived_at)

/** Whether the stores could not be read, so that an empty list doesn't mean that there are none. */
export const areStoresUnread = (): boolean => page.FAILED.has('accounts') && !page.ACCT_BY.size
/** Whether the stores' settings could not be read, so that nobody can tell how many are set up. */
export const isSetUpUnread = (): boolean => page.FAILED.has('account settings') && !page.SETT_BY.size
