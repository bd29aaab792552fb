// What the Visits page knows: the territory's stores with their calls, and the one call that is worked on.
import type { CallHead, Figures, KnownCall, Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import type { Profile } from '../session/index.ts'
import { device } from '../theme/index.ts'

/** A store on the Visits list. */
export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id' | 'distributor_id'> & {
  /** A retired store, which is still listed while it has a call to finish. */
  isRetired?: boolean
}
/** A part on a store's shelf. */
export type ShelfRow = Row<'rn_account_products'>
/** A call on the Visits list, or among a store's past calls. */
export type PastVisit = Pick<
  Row<'rn_visits'>,
  'id' | 'account_id' | 'visit_date' | 'week_ending' | 'status' | 'updated_at'
> & {
  /** How many calls the store has in all. Set only if the call was read with the Visits list, which reads just the latest and the open ones. */
  calls?: number
  /** Figures that two saves of this call have changed differently, and that somebody has still to be told of (`clashes.ts`). */
  unread?: Row<'rn_visits'>['unread']
}

/** The call on the sheet. It has no id until its first save. */
export interface Visit extends CallHead {
  id: string | null
  /** The id that a new call gets with its first save. It is chosen beforehand, so that a save that is sent twice doesn't make two calls. */
  newId?: string
  account_id: string
  /** `open` or `complete`. */
  status: string
  /** `no_sale` if the call was closed without a sale, with the reason that the rep gave; else null. */
  outcome: string | null
  outcome_reason: string | null
  /** `import` for a call that a workbook brought: it was billed elsewhere when it happened. */
  source: string | null
  /** The rep has taken the delivery of the call's order over from the driver. */
  carried_by_rep: boolean
  /** When the call was last saved; null for a new one. */
  updated_at: string | null
  /** A time by the database's clock: the last save of the call knew of all goods that the store had turned down by then. */
  heard_until?: string | null
  created_at: string | null
  /** The login that last saved the call. Null until the first save if the database has opened the call for a special order that has arrived. */
  visited_by: string | null
  /** The ids of calls that were merged into this one. */
  merged?: string[]
  /** Figures that two saves of this call have changed differently, and that somebody has still to be told of (`clashes.ts`). */
  unread?: Row<'rn_visits'>['unread']
  /** The call as it was read for this sheet. Each save is compared with it, to find what the rep has changed. */
  known?: KnownCall
  /** The rep has chosen to begin this new call beside an open one. */
  isAnew?: boolean
}

/** A line of the sheet: one part, with what is counted and ordered of it. */
export interface Line extends Figures {
  /** The id of the line in `rn_visit_lines`; null until it is first saved. */
  id: string | null
  /** The id of the part in `rn_account_products`; null for a part that the shelf doesn't carry. */
  shelf_id: string | null
  part_no: string
  /** The part's id in the catalogue, if it is there. */
  product_id: string | null
  /** What the part is called on the store's shelf. */
  service_label: string | null
  /** The line's place on the sheet. */
  sort: number
  /** The rep has decided how much is ordered: the quantity no longer follows the count. */
  edited: boolean
  /** The stock level was changed on this call. */
  parChanged: boolean
  /** The part comes off the shelf with the next save. */
  deactivate: boolean
  /** The part joins the shelf with the next save. */
  newShelf: boolean
  /**
   * What stands in the line's boxes and can't be read, such as 12+3, by the `data-box` of each. Its figure is null until the rep has corrected it, and
   * no save goes before that.
   */
  notNumbers: { [box in 'par' | 'count' | 'order']?: string }
  /**
   * How many units the page itself has put on the order, because a special order of them has arrived. 0 once the rep has typed or saved the order.
   */
  arrivedFill: number
}

/** A document of the call that is not void, with its totals. */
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

/** A line of one of the call's documents. */
export type Billed = Pick<Row<'rn_invoice_lines'>, 'invoice_id' | 'visit_line_id' | 'part_no' | 'qty' | 'qty_asked'>

/** A special order: a part that no van carries, requested from the distributor. */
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
/** The store doesn't want a special order that has arrived. The distributor has still to approve that, or has done so (`status`). */
export interface Turndown {
  /** `requested`, or `approved` once the distributor has agreed. */
  status: string
  requested_at: string
}

/** A special order that has arrived for the store. */
export type Arrival = Pick<
  Row<'rn_special_orders'>,
  'id' | 'part_no' | 'description' | 'qty' | 'fulfilled_at' | 'invoice_id' | 'loaded_at' | 'van_id'
> & {
  /** Set if the store doesn't want the goods. */
  turndown: Turndown | null
  /** Paper of this call bills the goods, and is signed or handed over. */
  isHanded: boolean
  /** When paper of another call billed the goods; null if none did. Then `invoice_id` is null. */
  billedElsewhere: string | null
}

/** How many past calls show beside each line unless the rep has asked for more, and how many each press on “+ … more” adds. */
export const HISTORY_STEP = 10

export const page = {
  /** The person who is signed in. */
  ME: null as Partial<Profile> | null,
  /** The territory whose stores the page lists. */
  TERR: null as { id: string; name: string } | null,
  /** Another rep covers the territory: this login can't see its stores. */
  IS_OTHERS: false,
  /** Whether the Visits list has shown since the page was loaded. Until then, documents lead back to the page where the rep has opened the call. */
  LIST_SEEN: false,

  /** The stores that may be called on, sorted by name. */
  ACCTS: [] as Account[],
  /** How many parts each store's shelf carries, by the store's id. A store that is missing here wasn't read yet. */
  SHELF_SIZES: new Map<string, number>(),
  /** The parts on each store's shelf, by the store's id. A store that is missing here wasn't read yet. */
  SHELVES: new Map<string, ShelfRow[]>(),
  /**
   * Each store's latest calls and all open ones, newest first, by the store's id. Until `VISITS_LOADED`, a store that is missing here may have calls,
   * too.
   */
  VISITS_BY: new Map<string, PastVisit[]>(),
  /** The calls of the listed stores were read. */
  VISITS_LOADED: false,
  /** The ids of the territory's throw-away accounts. */
  THROW: new Set<string>(),

  /** Whether drivers deliver in the territory: with `rep_orders`, the rep takes the order and a driver brings it. */
  DELIVERY: 'none',
  /**
   * Shares of a case of an OEM part. A store that sells at least `OEM_HIGH` of one between two calls gets a case suggested; below `OEM_LOW`, it gets
   * none (`oemCases`).
   */
  OEM_LOW: 0.25,
  OEM_HIGH: 0.75,
  /** How many units of a part an order may go beyond what the van holds; null while that could not be read. */
  ALLOW_SHORT: null as number | null,
  /** The distributor has opened a count of the van. Without one nobody can correct its stock. */
  MAY_COUNT: false,
  /** The salesperson that is entered for the territory, to be named on documents. Null if none is. */
  SALESPERSON: null as string | null,
  /** The van's id among the stock locations. */
  STOCK_LOC: null as string | null,
  /** The distributor keeps stock of a warehouse, too, and not only of the vans. */
  HAS_WAREHOUSE: true,
  /**
   * What the van holds of each part, by the part's key (`keyOf`). A part that was only ever sold from it is missing: nobody knows how many there are.
   */
  AVAIL: new Map<string, number>(),
  /** The van's seal. On paper that is made without signal it proves that the goods were on this van, whoever sends that paper. */
  VAN_SEAL: null as string | null,
  /** Nothing was ever loaded onto the van, counted on it or sold from it. */
  IS_NEW_VAN: false,

  /** The store that is open, its call, and the lines of the call's sheet. */
  ACCOUNT: null as Account | null,
  VISIT: null as Visit | null,
  LINES: [] as Line[],
  /** The call is finished, and can only be looked at. */
  READONLY: false,
  /** The call was begun on this device, and no save of it was answered: nobody else can know of it. */
  BORN_HERE: false,
  /** If the store's open calls come from the device's copy: when that was made, or true if that isn't known. Else null. */
  OPEN_FROM_COPY: null as number | true | null,

  /** The call's documents as last read, oldest first. */
  PAPER: [] as Paper[],
  /** The document that bills a part, by the id of the call's line and by the part's key (`keyOf`). */
  PAPERBY: new Map<string, Paper>(),
  /** The lines of the call's documents. */
  BILLED: [] as Billed[],
  /** The server's last answer was that this call has no paper, so some may be made without signal. */
  PAPER_LIVE_EMPTY: false,

  /** The latest special order of each part that this call has requested, by the part's key (`keyOf`). */
  REQS: new Map<string, SpecialOrder>(),
  /** The special orders that this call has requested. A declined one counts as infinitely many units, so that the part isn't requested again. */
  ASKED: [] as Pick<SpecialOrder, 'id' | 'part_no' | 'qty'>[],
  /** Special orders that have arrived for the store, on the van or elsewhere. Those that the store has turned down have a `turndown`. */
  ARRIVED: [] as Arrival[],
  /** Why the special orders could not be read; null when they were. */
  REQS_ERROR: null as string | null,
  /** A time by the database's clock: this sheet knows of all goods that the store had turned down by then. */
  HEARD_UNTIL: null as string | null,

  /** The lines that the order summary lists as still to be billed, as indexes of `LINES`. */
  SUM: [] as number[],
  /** The lines on paper that the rep can't change any more, as indexes of `LINES`. */
  PAPERLINES: [] as number[],

  /** How many past calls the rep wants to see beside the lines. */
  HISTORY_DEPTH: Math.max(HISTORY_STEP, parseInt(device.read('rn.historyDepth') ?? '', 10) || 0),
  /** How many past calls the open store has in all. */
  HISTORY_TOTAL: 0,
  /** The past calls that were read, newest first. */
  PAST: [] as PastVisit[],
  /** By the part's key (`keyOf`), one entry for each past call, newest first: what it counted, and what the store got of its order (`ordered`). */
  HISTORY: new Map<string, ({ counted: number | null; ordered: number | null } | null)[]>(),

  /** How many weeks should lie between two calls at the open store; null if nobody has set that. */
  CALL_WEEKS: null as number | null,
  /** The open store is marked Delivered. Whether a driver brings the call's order also depends on the territory (`isDriven`). */
  ACCT_DELIVERS: false,
  /**
   * What a unit costs the store, without the incentive (`cost`) and with it (`gross`), by the part's key (`keyOf`). Null for a part with a price
   * neither on the shelf nor on the store's price list.
   */
  SUMPRICE: new Map<string, { cost: number; gross: number } | null>(),
}

/**
 * The changes that other parts of the page react to (`whenChanged`). `paper`: the call's documents were read again. `catalogue`: the catalogue has
 * come or changed, so parts may have other keys. `work`: another view shows, or the rep has typed or signed something. `rules`: the settings for
 * calls (`rules.ts`) have changed.
 */
export const { changed, whenChanged } = changes<'paper' | 'catalogue' | 'work' | 'rules'>()

/** Whether a driver delivers the call's order. Not if the rep has taken that over. */
export const isDriven = (): boolean =>
  page.ACCT_DELIVERS && page.DELIVERY === 'rep_orders' && !page.VISIT?.carried_by_rep
/** Whether the open call is at a throw-away account, where goods are written off. */
export const isThrowCall = (): boolean => !!page.ACCOUNT && page.THROW.has(page.ACCOUNT.id)
/** The store with this id, if it is on the Visits list. */
export const accountWith = (id: string | null | undefined): Account | undefined =>
  page.ACCTS.find(account => account.id === id)
/** The id of a store's distributor. */
export const distributorOf = ({ distributor_id }: Account): string => distributor_id ?? page.ME!.distributor_id!
