// What the home page knows: one record. Who changes it announces that, and whoever shows it draws itself.
import { isLive, type Reading, type Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import { RN_RECOVERY_LINK, rnParam, type GrantableRole, type Profile } from '../session/index.ts'
import type { OrgWeek, Rollup, TerritoryFigures } from './distributor/sums.ts'

export type Territory = Pick<Row<'territories'>, 'id' | 'name' | 'distributor_id'>
export type Store = Pick<Row<'accounts'>, 'id' | 'territory_id' | 'name' | 'group_id' | 'archived_at'>
export type Person = Pick<
  Row<'profiles'>,
  'id' | 'name' | 'email' | 'role' | 'territory_id' | 'dealer_id' | 'distributor_id'
>
export type Assignment = Pick<
  Row<'role_assignments'>,
  'person_id' | 'person_name' | 'role' | 'scope_kind' | 'scope_id' | 'starts_on' | 'ends_on'
>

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
  LEVEL: null as 'distributor' | 'territory' | null,
  /** Territories the login may read, by name. */
  TERRS: [] as Territory[],
  PROFS: [] as Person[],
  ACCT_BY: new Map<string, Store[]>(),
  SETT_BY: new Map<string, Row<'rn_account_settings'>>(),
  /** Stores whose settings somebody has filled in. */
  CONFIGURED: new Set<string>(),
  TERRSET: new Map<string, Row<'rn_territory_settings'>>(),
  /** The places of each territory's van; null until they were read. */
  VANS: null as Map<string | null, { id: string }[]> | null,
  ASSIGNS: [] as Assignment[],
  /** A manager may be granted every territory, beyond those that they oversee. */
  SEES_ALL: false,
  ORG_NAME: '',
  /** What could not be read when it was last asked for, or came from the device's copy: nothing is written by it. */
  FAILED: new Set<OrgRead>(),
  /** The roles that this login may issue: none until the function that issues them has answered. */
  GRANTABLE: [] as GrantableRole[],

  /** The distributor's figures by territory and for its week, and what lies where; null until they were read. */
  ROLLUP: null as Map<string, TerritoryFigures> | null,
  /** They could not be read when they were last asked for. */
  IS_ROLLUP_UNREAD: false,
  WEEK: null as OrgWeek | null,
  PLACES: null as Pick<Rollup, 'locs' | 'hand'> | null,
  /** Calls whose goods a store has signed for on more than one document. */
  TWICE: [] as Rollup['twice'],
  /** Requests that wait, and texts written for the stores; null until somebody has counted them. */
  WAITING: null as number | null,
  TEXTS: null as number | null,

  /** The territory that a distributor-level login has dropped into. */
  VIEWING: null as Territory | null,
  /** The territory whose dialog was opened last. */
  EDITING: null as Territory | null,
  /** The login that the dialog is open on; null while a new one is added. */
  LOGIN: null as Person | null,
  /** The address's `t` as the page was opened; the first organisation load uses it up. */
  WANT_T: rnParam('t'),
  /** The calls of the day that are being filled in: a view that comes in waits for them. */
  TODAY: Promise.resolve() as Promise<unknown>,
  /** One view opens at a time. */
  OPENING: false,
  RECOVERING: RN_RECOVERY_LINK,
}

type Part =
  /** Who came by a reset link has a new password, or thought better of it. */
  | 'recovered'
  /** Somebody has come in, and the organisation was read for them. */
  | 'arrival'
  /** The organisation was read: for whoever looks after all of it, or for somebody who works on one territory. */
  | 'distributor'
  | 'territory'
  /** Where this person works: their own territory, or the one that they have dropped into. */
  | 'place'
  | 'people'
  | 'roles'
  | 'rollup'
  | 'unread'
  | 'waiting'
  | 'texts'
  /** The queue of requests was read, which is more than their number. */
  | 'requests'
  /** A warehouse was made here. */
  | 'warehouse'
  /** The letterhead was written here. */
  | 'letterhead'

export const { whenChanged, changed } = changes<Part>()

/** Keeps what a read answered; what could not be read stays as it was. */
export function take<T>(read: OrgRead, answer: Reading & { data: T | null }, keep: (data: T) => void): void {
  if (isLive(answer)) page.FAILED.delete(read)
  else page.FAILED.add(read)
  if (!answer.error && answer.data) keep(answer.data)
}

/** Accounts as their own list counts them. */
export const notRetired = (stores: Store[] = []): Store[] => stores.filter(({ archived_at }) => !archived_at)

/** Nobody can say that there are no accounts while they could not be read. */
export const areStoresUnread = (): boolean => page.FAILED.has('accounts') && !page.ACCT_BY.size
/** Nor how far they are set up. */
export const isSetUpUnread = (): boolean => page.FAILED.has('account settings') && !page.SETT_BY.size
