// What the Incentives page knows: what the stores of a territory paid their people in one week, or those of every territory.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import { rnPeriodFor, type Profile, type Territory } from '../session/index.ts'

/** What the store's People card says of somebody who gets a payout. */
export type Payee = Pick<
  Row<'rn_account_employees'>,
  | 'account_number'
  | 'employee_id'
  | 'address'
  | 'city'
  | 'state'
  | 'postal_code'
  | 'created_at'
  | 'source'
  | 'email'
  | 'phone'
  | 'dob'
>

/** A payment, with the person who gets it. `list_week`: the week that was turned in with this payment on its list for the bank; null if none was. */
export type Payout = Pick<
  Row<'rn_spiff_lines'>,
  | 'id'
  | 'account_id'
  | 'run_id'
  | 'employee_id'
  | 'payee_name'
  | 'payout_type'
  | 'method'
  | 'colour'
  | 'qty'
  | 'paid'
  | 'list_week'
> & { rn_account_employees: Payee | null; rn_spiff_runs: Pick<Run, 'week_ending'> }

/** Cash that reps have paid out at stores, by the color of the tokens that it was for, and by the territory whose rep claims it back. */
export type CashClaim = Pick<Row<'rn_spiff_lines'>, 'territory_id' | 'colour' | 'qty' | 'paid'>

/** What one store entered for one week. */
export type Run = Pick<Row<'rn_spiff_runs'>, 'id' | 'account_id' | 'run_date' | 'week_ending' | 'updated_at'>

/** A store. `territory_id` is only there while the page shows all territories. */
export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'archived_at'> & { territory_id?: string | null }

/**
 * A note about a list that somebody has copied for the bank before: about the whole list (`name` is null), or about one payee on it. There is a note
 * about a payee who was on another list than now, or was to get another amount.
 */
export interface EarlierCopy {
  /** Who made the copy; null if that was not noted. */
  by: string | null
  /** Whether this login has made the copy. */
  is_own: boolean
  /** When the copy was made; null if that was not noted. */
  at: string | null
  /** Whether the list on screen was copied. If false, the payee was on another list that was copied, for instance that of the week `list_week`. */
  is_here: boolean
  /** If the copied list isn't the one on screen: its week, where that is known. */
  list_week: string | null
  /** The territory of the list, or of the payee's store; null for stores that are on none. */
  territory_id: string | null
  /** The payee; null for a list as a whole. */
  name: string | null
  /** The payee's store; null for a list as a whole. */
  account_id: string | null
  /** The payee's id, the type and the method of the payout, as in the `key` of its row; null for a list as a whole. */
  payout: [string, string | null, string] | null
  /** What the payee was to get in the last copy. */
  was: number
  /** What the payee was to get in an earlier copy, if that was more than in the last one (`was`). */
  earlier: number | null
  /** What the payee is to get by the list on screen. */
  now: number
}

export const page = {
  /** The signed-in person's profile; null until it was read. */
  ME: null as Partial<Profile> | null,
  /** All territories of the distributor. */
  TERRS: [] as Territory[],
  /** The territories that this login works. */
  MYTERRS: [] as Territory[],
  /** The territory that is shown; null while the page shows all of them. */
  TERR: null as Territory | null,
  /** Whether the page shows the payouts of all territories. */
  ORG: false,

  /** The week ending that is shown. The date box may already name another one, so all that is copied or moved goes by this one. */
  WEEK: '',
  /** The stores, sorted by name. Retired ones are included: their people are still paid what they are owed. */
  ACCTS: [] as Account[],
  /** The stores' names, by id. */
  NAMES: new Map<string, string>(),
  /** The ids of the territory's throw-away accounts: nobody earns anything there. */
  INTERNAL: new Set<string>(),
  /** What the stores paid their people in this week. */
  LINES: [] as Payout[],
  /** The cash that reps claim back with this week's check-in. */
  CASH: [] as CashClaim[],
  /** The week's runs, which are what each store has entered for it. */
  RUNS: [] as Run[],
  /** Who has copied this week's payouts for the bank, and what has changed since. */
  COPIES: [] as EarlierCopy[],
  /** The ids of people who are new on a store's People card, but were paid in an earlier week already. */
  PAIDBEFORE: new Set<string>(),
  /** Why the payouts could not be read: then there is nothing to show of this week. */
  FAILED: null as string | null,
  /** What could not be read besides the payouts, in words. */
  UNREAD: [] as string[],
}

/** The name of a store, by its id. */
export const nameOf = (account: string): string => page.NAMES.get(account) ?? '(unknown account)'

/** Whether the territory's check-in sheet for this week, or for a later one, is turned in. */
export const isTurnedIn = (week: string, territory: string): boolean => !rnPeriodFor(week, territory).open

/** The event `week`: a week was read, so the cards have to be drawn again. */
export const { changed, whenChanged } = changes<'week'>()
