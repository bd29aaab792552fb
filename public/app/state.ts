// What the home page knows: one record, filled by its start-up and by the organisation load.
import { rnClient, type Row } from '../data/index.ts'
import { RN_RECOVERY_LINK, rnParam, type Profile } from '../session/index.ts'

export const client = rnClient(window.RN_BACKEND.url, window.RN_BACKEND.key)

export type Territory = Pick<Row<'territories'>, 'id' | 'name' | 'distributor_id'>
export type Store = Pick<Row<'accounts'>, 'id' | 'territory_id' | 'name' | 'group_id'>
export type Person = Pick<Row<'profiles'>, 'id' | 'name' | 'email' | 'role' | 'territory_id' | 'dealer_id' | 'distributor_id'>
export type Assignment = Pick<Row<'role_assignments'>, 'person_id' | 'person_name' | 'role' | 'scope_kind' | 'scope_id' | 'starts_on' | 'ends_on'>

/** The seven reads of the organisation load. */
export const ORG_READS = ['territories', 'accounts', 'profiles', 'account settings', 'territory settings', 'distributor', 'coverage'] as const
type OrgRead = typeof ORG_READS[number]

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
  ASSIGNS: [] as Assignment[],
  ORG_NAME: '',
  /** What could not be read when it was last asked for, or came from the device's copy: nothing is written on the strength of it. */
  FAILED: new Set<OrgRead>(),
  /** The signal has come back since the organisation was last asked for. */
  BEHIND: false,
  /** The territory that a distributor-level login has dropped into. */
  VIEWING: null as Territory | null,
  /** The address's `t` as the page was opened; the first organisation load uses it up. */
  WANT_T: rnParam('t'),
  /** One view opens at a time. */
  OPENING: false,
  RECOVERING: RN_RECOVERY_LINK,
}

/** Keeps what a read answered; what could not be read stays as it was. */
export function take<T>(read: OrgRead, { data, error }: { data: T | null, error: unknown }, keep: (data: T) => void): void {
  if (error) page.FAILED.add(read)
  else page.FAILED.delete(read)
  if (!error && data) keep(data)
}
