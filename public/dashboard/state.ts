// What the Sales Tracker knows: what a territory sold, or every territory, over the weeks that somebody chose.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import type { CheckinPeriod, Profile, SlipValue, Territory } from '../session/index.ts'
import type { SoldPart } from './cards/sold-rows.ts'
import type { CardWeek } from './runsheets.ts'
import type { SheetSales } from './sheet.ts'

export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id'> & { archived_at?: string | null }

/** A document with its sums. `billed_total`: as invoiced. `cost_total`: that without the incentive, which goes to the store's people. */
export type Doc = Pick<
  Row<'rn_invoice_summary'>,
  | 'id'
  | 'account_id'
  | 'kind'
  | 'status'
  | 'week_ending'
  | 'billed_total'
  | 'cost_total'
  | 'incentive_total'
  | 'signed_at'
  | 'signed_on_paper'
  | 'delivered_at'
  | 'voided_at'
>
/** A slip for the manufacturer's parts. It states quantities only, and its value comes from the price list. */
export type Slip = Omit<Doc, 'billed_total' | 'cost_total' | 'incentive_total'> & Pick<Row<'rn_invoices'>, 'doc_date'>

/** What a territory's stores did in a week; with `is_internal`, its throw-away accounts. */
export interface TerritoryWeek {
  territory_id: string | null
  is_internal: boolean
  week_ending: string
  /** Signed and handed over documents other than OEM slips: with and without the incentives for the stores' people. Null if there are none. */
  billed: number | null
  net: number | null
  /** The part of `billed` and of `net` that is on the old runsheets, too. */
  old_billed: number | null
  old_net: number | null
  /** What was billed for incentives on documents that are signed and handed over, also on OEM slips. */
  incentive: number | null
  /** How many documents still have to be signed or handed over. */
  waiting: number
  /** How many calls were made. */
  calls: number
}

/** What was sold in some weeks, on one territory or on all. */
export interface SalesFigures {
  weeks: TerritoryWeek[]
  slips: Slip[]
}
/** What a store pays one of its people, with the week in which it is paid. */
export type Payout = Pick<
  Row<'rn_spiff_lines'>,
  'id' | 'account_id' | 'employee_id' | 'payee_name' | 'paid' | 'method' | 'payout_type'
> & { rn_spiff_runs: { week_ending: string | null } }
/** A territory's check-in sheet. `submitted_at`: when it was turned in; null while it is open. */
export type Sheet = Pick<Row<'rn_week_checkins'>, 'territory_id' | 'week_ending' | 'submitted_at' | 'ending_mileage'>

/** What the page may have failed to read, in the words of its messages. */
export type Unread = 'the documents and calls' | 'the check-in sheets'

/** A territory's present week, and the check-in period that the Check-in page opens on. */
export interface RepWeek {
  /** The last day of the present week. */
  week: string
  /** The check-in period. On the third day after a week's end, that is still the last one, while payouts are in the new week already. */
  per: CheckinPeriod
  /** What was sold in the check-in period, by its sheet. */
  sheet: SheetSales
  /** What was billed for incentives in the week, and its payouts. */
  collected: number
  spiff: Payout[]
  /** Why some figures of the present week or the check-in period could not be read; null if all were. */
  err: string | null
}

export const page = {
  ME: null as Partial<Profile> | null,
  /** All territories of the distributor. */
  TERRS: [] as Territory[],
  /** The territories that this login works in. */
  MYTERRS: [] as Territory[],
  /** The territory whose figures the page shows; null while it shows every territory. */
  TERR: null as Territory | null,
  /** Whether the page shows all territories together. */
  ORG: false,
  /** The accounts that the page reports on. Throw-away accounts are left out, because what is written off there is no revenue. */
  ACCTS: [] as Account[],

  /** The week endings that show, oldest first. */
  WEEKS: [] as string[],
  /** What was sold in the weeks of `WEEKS`, on this system's own documents. */
  DATA: { weeks: [], slips: [] } as SalesFigures,
  /** The check-in sheets of every territory, turned in or not. */
  SHEETS: [] as Sheet[],
  /** What could not be read at all: its figures are unknown, not 0. */
  UNREAD: [] as Unread[],
  /** The present week and the check-in period, which are only read for a single territory. */
  REP: null as RepWeek | null,
  /** What each slip for the manufacturers' parts is worth: priced once while the page is open. */
  OEMV: new Map<string, SlipValue>(),
  /** Why some OEM slips have no value yet; null when all have one. */
  OEM_ERR: null as string | null,
  /** The calls on the old runsheets, for the weeks on the screen. */
  CARDS: [] as CardWeek[],
  /** Why the calls on the old runsheets could not be read; null if they were. */
  CARD_ERR: null as string | null,

  /** What left the shelves this year; null until it was read. */
  SOLD: null as { rows: SoldPart[]; error: string | null } | null,
}

/** The readings after which cards are drawn. `scope`: which accounts the page is about. `period`: the chosen weeks. `sold`: what sold this year. */
export const { changed, whenChanged } = changes<'scope' | 'period' | 'sold'>()
