// What the Visits page knows: the territory's list, and the one call that is worked on.
import type { Figures, KnownCall, Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import type { Profile } from '../session/index.ts'
import { device } from '../theme/index.ts'

export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id' | 'distributor_id'> & {
  /** Nobody calls there any more. It is known for a call that is to be finished. */
  isRetired?: boolean
}
export type ShelfRow = Row<'rn_account_products'>
export type PastVisit = Pick<
  Row<'rn_visits'>,
  'id' | 'account_id' | 'visit_date' | 'week_ending' | 'status' | 'updated_at'
> & {
  /** How many its store has, where only the latest and the open ones were read. */
  calls?: number
  /** What other saves of it have met, for those who had saved that. */
  unread?: Row<'rn_visits'>['unread']
}

/** The call on the sheet; without an id while nothing of it was ever saved. */
export interface Visit {
  id: string | null
  /** The id that its first save gives it, however often that is pressed and from whichever sheet. */
  newId?: string
  account_id: string
  visit_date: string
  week_ending: string | null
  status: string
  notes: string | null
  outcome: string | null
  outcome_reason: string | null
  /** `import` for a call that a workbook brought: it was billed elsewhere when it happened. */
  source: string | null
  /** The rep took a submitted delivery back, to hand the goods over himself. */
  carried_by_rep: boolean
  updated_at: string | null
  /** How far whoever saved it had heard of what its store turns down, by the database's clock. */
  heard_until?: string | null
  created_at: string | null
  /** Nobody has begun a call that was opened for goods which came in. */
  visited_by?: string | null
  /** Calls that have become part of this one. */
  merged?: string[]
  unread?: Row<'rn_visits'>['unread']
  /** The call as this sheet had it from the backend. */
  known?: KnownCall
  /** Begun beside a call that the rep knew of. */
  isAnew?: boolean
}

export interface Line extends Figures {
  /** Of the visit's line; null until it was written. */
  id: string | null
  /** Of the shelf's line; null for what the shelf does not carry. */
  shelf_id: string | null
  part_no: string
  product_id: string | null
  service_label: string | null
  sort: number
  /** The rep decided the order: it no longer follows the count. */
  edited: boolean
  /** The stock level was changed on this call. */
  parChanged: boolean
  /** Comes off the shelf with the next save. */
  deactivate: boolean
  /** Joins the shelf with the next save. */
  newShelf: boolean
  /** How many the page has ordered, because a special order of them has arrived. */
  arrivedFill: number
}

/** A document of the call that is not void. The view's totals are the paper's. */
export type Paper = { id: string; kind: string; status: string } & Pick<
  Row<'rn_invoice_summary'>,
  | 'document_no'
  | 'ordered_at'
  | 'pulled_at'
  | 'pulled_by'
  | 'signed_at'
  | 'signed_on_paper'
  | 'warehouse_confirmed_at'
  | 'delivered_at'
  | 'line_count'
  | 'invoice_total'
  | 'incentive_total'
  | 'created_at'
> &
  Partial<Pick<Row<'rn_invoices'>, 'product_kind' | 'again'>>

export type Billed = Pick<Row<'rn_invoice_lines'>, 'invoice_id' | 'visit_line_id' | 'part_no' | 'qty' | 'qty_asked'>

/** A request to the distributor for a part that no van carries, and one that has arrived. */
export type SpecialOrder = Pick<
  Row<'rn_special_orders'>,
  | 'id'
  | 'part_no'
  | 'description'
  | 'qty'
  | 'status'
  | 'requested_at'
  | 'requested_by'
  | 'raised_by'
  | 'needed_by'
  | 'note'
  | 'account_name'
>
export interface Turndown {
  status: string
  requested_at: string
}

export type Arrival = Pick<
  Row<'rn_special_orders'>,
  'id' | 'part_no' | 'description' | 'qty' | 'fulfilled_at' | 'invoice_id' | 'loaded_at' | 'van_id'
> & {
  turndown: Turndown | null
  /** The store has it, with paper of this call. */
  isHanded: boolean
}

/** Previous visits beside each line, and how many more at a time. */
export const HISTORY_STEP = 10

export const page = {
  ME: null as Partial<Profile> | null,
  TERR: null as { id: string; name: string } | null,
  /** Somebody else covers it: its stores are not to be seen. */
  IS_OTHERS: false,

  /** The stores that may be called on, by name. */
  ACCTS: [] as Account[],
  /** An account that is missing in these two was not read yet: how many parts its shelf carries, and the shelf itself. */
  SHELF_SIZES: new Map<string, number>(),
  SHELVES: new Map<string, ShelfRow[]>(),
  /** Before they were read, an account that is missing here says nothing. The latest visits of each account, newest first, and whatever is open. */
  VISITS_BY: new Map<string, PastVisit[]>(),
  VISITS_LOADED: false,
  /** The territory's throw-away accounts. */
  THROW: new Set<string>(),

  DELIVERY: 'none',
  OEM_LOW: 0.25,
  OEM_HIGH: 0.75,
  /** How many units of a part an order may go beyond what the van holds; null while nobody knows. */
  ALLOW_SHORT: null as number | null,
  /** The distributor has called a count of the van: without one nobody can correct it. */
  MAY_COUNT: false,
  /** The territory's code on paper. */
  SALESPERSON: null as string | null,
  /** The van: its place, and what it holds by the parts' keys. A part that was only ever sold off it is not known. */
  STOCK_LOC: null as string | null,
  /** The distributor keeps books of what lies in the building. */
  HAS_WAREHOUSE: true,
  AVAIL: new Map<string, number>(),
  /** Proves that what is sold without signal was on it. */
  VAN_SEAL: null as string | null,
  /** Nothing was ever loaded, counted or sold there. */
  IS_NEW_VAN: false,

  ACCOUNT: null as Account | null,
  VISIT: null as Visit | null,
  LINES: [] as Line[],
  /** A finished call is read, not worked. */
  READONLY: false,
  /** Begun here and never sent: nobody else can know of it. */
  BORN_HERE: false,
  /** When the device's copy was made that told of this call; null for a live answer. */
  OPEN_FROM_COPY: null as number | true | null,

  /** The call's documents, oldest first, as they were last read, and the one that each part stands on: by the line's id, and by the part's key. */
  PAPER: [] as Paper[],
  PAPERBY: new Map<string, Paper>(),
  /** What is billed: the lines of that paper. */
  BILLED: [] as Billed[],
  /** This call has no paper, as the backend has answered now or when it answered last: only then may some be made without signal. */
  PAPER_LIVE_EMPTY: false,

  /** By the part's key the latest special order that was asked for on this call. */
  REQS: new Map<string, SpecialOrder>(),
  /** What this call has asked for; without end where that was declined. */
  ASKED: [] as Pick<SpecialOrder, 'id' | 'part_no' | 'qty'>[],
  /** What has arrived for the store, wherever it lies, and is on no paper but this call's. */
  ARRIVED: [] as Arrival[],
  /** Why they are not known, when they could not be read. */
  REQS_ERROR: null as string | null,
  /** How far this sheet has heard of what its store turns down, by the database's clock. */
  HEARD_UNTIL: null as string | null,

  /** On the order summary: where its lines stand in `LINES`, and those that are on paper in somebody else's hands. */
  SUM: [] as number[],
  PAPERLINES: [] as number[],

  HISTORY_DEPTH: Math.max(HISTORY_STEP, parseInt(device.read('rn.historyDepth') ?? '', 10) || 0),
  HISTORY_TOTAL: 0,
  PAST: [] as PastVisit[],
  /** What each past visit counted and ordered, by the part's key; in the order of `PAST`. */
  HISTORY: new Map<string, ({ counted: number | null; ordered: number | null } | null)[]>(),

  CALL_WEEKS: null as number | null,
  /** A driver serves the open account. */
  ACCT_DELIVERS: false,
  /** What a unit costs the store, by the part's key, without and with the incentive; null where its price list has none, either. */
  SUMPRICE: new Map<string, { cost: number; gross: number } | null>(),
}

/**
 * `paper`: the call's documents were read anew. `catalogue`: it is there, and names parts that went by their plain spellings until now. `work`:
 * another view shows, or what is typed or signed there. `rules`: they are others than this device had.
 */
export const { changed, whenChanged } = changes<'paper' | 'catalogue' | 'work' | 'rules'>()

/** What the open store orders a driver brings, unless its rep has taken that over. */
export const isDriven = (): boolean =>
  page.ACCT_DELIVERS && page.DELIVERY === 'rep_orders' && !page.VISIT?.carried_by_rep
export const isThrowCall = (): boolean => !!page.ACCOUNT && page.THROW.has(page.ACCOUNT.id)
export const accountWith = (id: string | null | undefined): Account | undefined =>
  page.ACCTS.find(account => account.id === id)
export const distributorOf = ({ distributor_id }: Account): string => distributor_id ?? page.ME!.distributor_id!
