// What the Visits page knows: the territory's list, and the one call that is worked on.
import type { Row } from '../data/index.ts'
import { rnCanWork, type Profile } from '../session/index.ts'
import { device } from '../theme/index.ts'

export type Account = Pick<Row<'accounts'>, 'id' | 'name' | 'territory_id' | 'distributor_id'>
export type ShelfRow = Row<'rn_account_products'>
export type PastVisit = Pick<Row<'rn_visits'>, 'id' | 'account_id' | 'visit_date' | 'week_ending' | 'status' | 'updated_at'>

/** The call on the sheet; without an id while nothing of it was ever saved. */
export interface Visit {
  id: string | null
  account_id: string
  visit_date: string
  week_ending: string | null
  status: string
  notes: string | null
  outcome: string | null
  outcome_reason: string | null
  updated_at: string | null
  created_at: string | null
}

export interface Line {
  /** Of the visit's line; null until it was written. */
  id: string | null
  /** Of the shelf's line; null for what the shelf does not carry. */
  shelf_id: string | null
  part_no: string
  product_id: string | null
  service_label: string | null
  par_at_visit: number | null
  counted: number | null
  ordered: number | null
  lost_qty: number | null
  lost_unit_value: number | null
  note: string | null
  sort: number
  /** The rep decided the order: it no longer follows the count. */
  edited: boolean
  /** The stock level was changed on this call. */
  parChanged: boolean
  /** Comes off the shelf with the next save. */
  deactivate: boolean
  /** Joins the shelf with the next save. */
  newShelf: boolean
}

export type Paper = Pick<Row<'rn_invoices'>,
  'id' | 'kind' | 'status' | 'ordered_at' | 'document_no' | 'pulled_at' | 'pulled_by' | 'signature' | 'signed_on_paper' | 'warehouse_confirmed_at'>

/** Previous visits beside each line, and how many more at a time. */
export const HISTORY_STEP = 10

export const page = {
  ME: null as Partial<Profile> | null,
  TERR: null as { id: string, name: string } | null,

  /** The stores that may be called on, by name. */
  ACCTS: [] as Account[],
  SHELVES: new Map<string, ShelfRow[]>(),
  /** Every visit of each account, newest first; before they were read a missing account says nothing. */
  VISITS_BY: new Map<string, PastVisit[]>(),
  VISITS_LOADED: false,
  /** The territory's throw-away accounts. */
  THROW: new Set<string>(),

  DELIVERY: 'none',
  OEM_LOW: 0.25,
  OEM_HIGH: 0.75,
  /** The van: its place, and what it holds by the parts' keys. */
  STOCK_LOC: null as string | null,
  AVAIL: new Map<string, number>(),
  /** The van's ledger holds something: an empty one says nothing of what is on board. */
  STOCK_COUNTED: false,

  ACCOUNT: null as Account | null,
  VISIT: null as Visit | null,
  LINES: [] as Line[],
  /** A finished call is read, not worked. */
  READONLY: false,
  /** Begun here and never sent: nobody else can know of it. */
  BORN_HERE: false,
  /** When the device's copy was made that told of this call; null for a live answer. */
  OPEN_FROM_COPY: null as number | true | null,
  PAPER: [] as Paper[],

  HISTORY_DEPTH: Math.max(HISTORY_STEP, parseInt(device.read('rn.historyDepth') ?? '', 10) || 0),
  HISTORY_TOTAL: 0,
  PAST: [] as PastVisit[],
  /** What each past visit counted and ordered, by the part's key; in the order of `PAST`. */
  HISTORY: new Map<string, ({ counted: number | null, ordered: number | null } | null)[]>(),

  CALL_WEEKS: null as number | null,
  /** What a unit costs the store, by the part's key, without and with the incentive. */
  SUMPRICE: new Map<string, { cost: number, gross: number }>(),
}

export const canWrite = (): boolean => rnCanWork(page.ME?.role)
export const isThrowCall = (): boolean => !!page.ACCOUNT && page.THROW.has(page.ACCOUNT.id)
export const accountWith = (id: string | null | undefined): Account | undefined => page.ACCTS.find(account => account.id === id)
