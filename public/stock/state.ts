// What the Inventory page knows: the van or the warehouse that it shows, and the count sheet or load ticket that is worked on.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import { rnCanWork, rnParam, type Profile } from '../session/index.ts'
import { device } from '../theme/index.ts'
import type { Load, LoadLine } from './load/ticket.ts'

/** A place that holds stock: a van or the warehouse. */
export type Location = Row<'rn_stock_locations'>

/** What the stock ledger says of one product, with all spellings of its part number taken together. */
export interface OnHand {
  part_no: string
  on_hand: number
  /** When the stock of the product last changed. */
  last_moved: string | null
  /** The ledger's quantity by each spelling of the part number. */
  seen: Record<string, number>
}

/** What a full van carries of a part. */
type StockLevel = Pick<Row<'rn_van_par'>, 'part_no' | 'par'>

/** What the count sheet is open for. */
export type CountMode = 'count' | 'transfer' | 'receive' | 'order'

/** A row of the count sheet. */
export interface CountRow {
  /** While a stock order is received: the id of its line. */
  id?: string
  /** The part number as the catalogue spells it; on a stock order, as the order has it. */
  part_no: string
  /**
   * What the ledger held when the sheet opened. If posting was refused because the stock had changed since, what the ledger held at the refusal. On a
   * stock order, the quantity ordered.
   */
  expected: number
  /** The ledger's quantity under each spelling of the part number. A count sends it along, and is refused if the stock has changed since. */
  seen?: OnHand['seen']
  /** The text in the box where the quantity is typed. Blank means that the part was not counted, 0 that there is none of it. */
  counted: string
  /** The row as it was counted before, if the stock has changed since, so that the part has to be counted again. */
  outdated?: CountRow
}

export const page = {
  /** The person who is signed in. */
  ME: null as Partial<Profile> | null,
  /** The territory whose van is shown; null for the warehouse. */
  TERR: null as { id: string; name: string } | null,
  /** The id of the warehouse, if the page's address names one. The page then shows its stock, and not that of a van. */
  WH: rnParam('w'),
  /** The place whose stock is shown: the van or the warehouse. */
  LOC: null as Location | null,
  /** Set when the distributor has asked for a count of this van. */
  COUNT_OPEN: null as { opened_at: string } | null,
  /** How many parts of the van were counted since the distributor has asked for that; 0 also if nobody knows. */
  COUNTED: 0,
  /** Whether reps may receive a load that the warehouse has not pulled. */
  REPS_PULL: true,

  /** The stock on hand, sorted by billing number. */
  HAND: [] as OnHand[],
  /** Why the last reading of `HAND` failed, if it did. The rows are then those of an earlier one. */
  UNREAD: '',
  /** How many of each part are on board, and the stock levels, both by normalized part number. */
  VANQTY: new Map<string, number>(),
  PAR: new Map<string, StockLevel>(),
  /** Whether the list shows all that the van has ever carried, not only what it holds. */
  HAND_ALL: device.read('rnHandAll') === '1',

  /** What the count sheet is open for, and its rows, one for each part. */
  COUNT_MODE: 'count' as CountMode,
  ROWS: [] as CountRow[],
  /** The stock order whose arrival is entered on the count sheet; null if it is used for something else. */
  ORDER_DOC: null as { id: string } | null,

  /** The load ticket that is worked on, and its lines as they are on the screen. */
  LOAD: null as Load | null,
  LROWS: [] as LoadLine[],
}

/**
 * The changes that the page reacts to. `hand`: the stock on hand, or its levels, were read again. `levels`: the stock levels have come from the
 * server. `waiting`: loads, transfers or orders that wait for this van or warehouse may have changed.
 */
export const { changed, whenChanged } = changes<'hand' | 'levels' | 'waiting'>()

/** Whether the person who is signed in may set the van's stock levels. */
export const canWrite = (): boolean => rnCanWork(page.ME?.role)
