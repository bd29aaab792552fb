// What the Check-in page knows: a territory's sheet for one week and the period it closes, or every territory's at once.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import type { Profile, SheetPeriod, Territory } from '../session/index.ts'
import type { Carried } from './cover/carried.ts'
import type { PeriodReading, Unread } from './period/reading.ts'
import type { Slice } from './period/slices.ts'
import type { Sales } from './sales/rows.ts'

/** A territory's check-in sheet for a week, as it is on file. */
export type Sheet = Row<'rn_week_checkins'>
/** A receipt for an expense of the rep, as it is on file. */
export type Receipt = Row<'rn_week_checkin_items'>

/** A receipt that is being typed. Its id is made here, so that a save that is sent again doesn't add it twice. */
export interface Misc {
  id: string
  description: string
  amount: number | null
}

/** A row of the lists of all territories: one territory, or the stores that are on none. */
export interface OrgEntry {
  terr: { id: string | null; name: string }
  /** The ids of the territory's stores, what these did in the period (`d`), and what they bought (`R`). */
  ids: Set<string>
  d: Slice
  R: Sales
  /** The territory's sheet for the week; null if none was begun. */
  sheet: Pick<Sheet, 'territory_id' | 'week_ending' | 'submitted_at'> | null
  /** Whether a store of the territory has ever had an OEM slip: a document for parts that the manufacturer bills. */
  doesOem: boolean
}

export const page = {
  /** The person who is signed in. */
  ME: null as Partial<Profile> | null,
  /** All territories of the distributor. */
  TERRS: [] as Territory[],
  /** The territories that this login works. */
  MYTERRS: [] as Territory[],
  /** The territory whose sheet is shown; null while the page shows all of them. */
  TERR: null as Territory | null,
  /** Whether the page shows all territories. */
  ORG: false,

  /** The week ending that is shown. The date box may already name another one, so all that is saved goes by this one. */
  WEEK: '',
  /** The check-in period that the week on the screen lies in. */
  PER: null as SheetPeriod | null,
  /** The names of the stores, by id. */
  ACCTS: new Map<string, string>(),
  /** The ids of stores that are on this sheet, but not in the territory any more. */
  GONE: new Set<string>(),
  /** The ids of the territory's retired stores. */
  RETIRED: new Set<string>(),
  /** The throw-away accounts: the `internal_kind` of each, by the account's id. */
  INTERNAL: new Map<string, string>(),
  /** The territory's settings: the number of its van. */
  TSET: {} as Partial<Pick<Row<'rn_territory_settings'>, 'van_no'>>,
  /** This week's sheet as it is saved; null if it was never saved. */
  SHEET: null as Sheet | null,
  /** The sheet's receipts as they are saved. */
  ITEMS: [] as Receipt[],
  /** The expenses of earlier weeks that are claimed with this sheet. */
  CARRIED: [] as Carried[],
  /** The receipts as they are on the screen. */
  MISC: [] as Misc[],
  /** What was read of the check-in period. All cards are drawn from it. Null if the territory has no stores. */
  DATA: null as PeriodReading | null,
  /** Money that was taken on documents that were voided later, in any week. */
  WAITING: [] as Row<'rn_waiting_money'>[],
  /** What could not be read. */
  UNREAD: [] as Unread[],
  /** The ids of the documents that the sheet lists, in its order, for printing them all. */
  PACK: [] as string[],

  /**
   * What was read of the period on the page of all territories: for all together (`ORGALL`), and for each (`ORGDATA`). `ORGDATA` is null if the
   * stores could not be read.
   */
  ORGALL: null as PeriodReading | null,
  ORGDATA: null as OrgEntry[] | null,
}

/** The page's events. `sheet`: a territory's week was read. `org`: that of all territories was read. `busy`: a read or a save has begun or ended. */
export const { changed, whenChanged } = changes<'sheet' | 'org' | 'busy'>()
