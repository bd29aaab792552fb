// What the Payouts page knows: what the stores of a territory paid their people in one week, or those of every territory.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import { rnPeriodFor, type Profile, type Territory } from '../session/index.ts'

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

/** One payment, with whoever it goes to. */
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

/** Tokens handed over at the shelf, by their colour and the territory whose rep claims them back. */
export type Cash = Pick<Row<'rn_spiff_lines'>, 'territory_id' | 'colour' | 'qty' | 'paid'>

/** What one store entered for one week. */
export type Run = Pick<Row<'rn_spiff_runs'>, 'id' | 'account_id' | 'run_date' | 'week_ending' | 'updated_at'>

export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'archived_at'> & { territory_id?: string | null }

/** A list that somebody has copied for the bank; and each payee of whom one of them has something else than stands there now, or another list. */
export interface Copied {
  /** None: nobody wrote that down then. */
  by: string | null
  is_own: boolean
  at: string | null
  /** With this very list; else with another one, of `list_week` where that was another week's. */
  is_here: boolean
  list_week: string | null
  territory_id: string | null
  /** None: the list as a whole. */
  name: string | null
  account_id: string | null
  was: number
  /** What a copy before that had, where it was more. */
  earlier: number | null
  now: number
}

export const page = {
  ME: null as Partial<Profile> | null,
  TERRS: [] as Territory[],
  /** Those that this login works. */
  MYTERRS: [] as Territory[],
  /** Whose week this is; nobody's while the page shows every territory. */
  TERR: null as Territory | null,
  ORG: false,

  /** The week ending that is drawn. The box may be ahead of it, so all that is copied or moved goes by this one. */
  WEEK: '',
  /** By name, those of closed stores included: what they are still owed is paid. */
  ACCTS: [] as Account[],
  NAMES: new Map<string, string>(),
  /** Those that the territory keeps for itself: nobody earns anything there. */
  INTERNAL: new Set<string>(),
  LINES: [] as Payout[],
  /** What is claimed back with this week's check-in. */
  CASH: [] as Cash[],
  RUNS: [] as Run[],
  /** What somebody has copied for the bank. */
  COPIES: [] as Copied[],
  /** People added lately who were paid in an earlier week. */
  PAIDBEFORE: new Set<string>(),
  /** Why the payouts could not be read: then there is nothing to show of this week. */
  FAILED: null as string | null,
  /** What else could not be read. */
  UNREAD: [] as string[],
}

export const nameOf = (account: string): string => page.NAMES.get(account) ?? '(unknown account)'

/** Whether the territory's sheet of this week is, or that of a later one. */
export const isTurnedIn = (week: string, territory: string): boolean => !rnPeriodFor(week, territory).open

/** `week`: a week was read. */
export const { changed, whenChanged } = changes<'week'>()
