// What the Check-in page knows: a territory's sheet for one week and the period it closes, or every territory's at once.
import type { Row } from '../data/index.ts'
import { changes } from '../page/index.ts'
import type { Profile, SheetPeriod, Territory } from '../session/index.ts'
import type { Carried } from './cover/carried.ts'
import type { PeriodReading, Unread } from './period/reading.ts'
import type { Slice } from './period/slices.ts'
import type { Sales } from './sales/rows.ts'

export type Sheet = Row<'rn_week_checkins'>
export type Receipt = Row<'rn_week_checkin_items'>

/** A receipt that is being typed. Its id is made here, so that whatever is sent again lands where it landed before. */
export interface Misc {
  id: string
  description: string
  amount: number | null
}

/** A territory among all of them, or the accounts that are on none. */
export interface OrgEntry {
  terr: { id: string | null; name: string }
  /** Its accounts, and what these did in the period. */
  ids: Set<string>
  d: Slice
  R: Sales
  /** Its sheet for the week, if it has begun one. */
  sheet: Pick<Sheet, 'territory_id' | 'week_ending' | 'submitted_at'> | null
  /** Whether it ever wrote a slip for the manufacturer's parts. */
  doesOem: boolean
}

export const page = {
  ME: null as Partial<Profile> | null,
  TERRS: [] as Territory[],
  /** Those that this login works. */
  MYTERRS: [] as Territory[],
  /** Whose sheet this is; nobody's while the page shows every territory. */
  TERR: null as Territory | null,
  ORG: false,

  /** The week ending that is drawn. The box may be ahead of it, so whatever is written goes by this one. */
  WEEK: '',
  /** The period that this week lies in. */
  PER: null as SheetPeriod | null,
  /** The names of the accounts, and the kind of those that are the territory's own to throw away on. */
  ACCTS: new Map<string, string>(),
  /** Those of them that have left the territory since: they still stand on this sheet. */
  GONE: new Set<string>(),
  INTERNAL: new Map<string, string>(),
  TSET: {} as Partial<Pick<Row<'rn_territory_settings'>, 'van_no'>>,
  /** What is saved of this week's sheet, if anything is. */
  SHEET: null as Sheet | null,
  ITEMS: [] as Receipt[],
  /** What was saved for earlier weeks that this sheet is turned in for, too. */
  CARRIED: [] as Carried[],
  /** The receipts as they stand on the screen. */
  MISC: [] as Misc[],
  /** Nothing where the territory has no accounts. */
  DATA: null as PeriodReading | null,
  /** Money that was taken on paper that is void by now, in whichever week. */
  WAITING: [] as Row<'rn_waiting_money'>[],
  UNREAD: [] as Unread[],
  /** The documents that the sheet lists, in its order, for printing them all. */
  PACK: [] as string[],

  /** The whole distributor's period, and the same by territory; nothing while nobody knows which accounts there are. */
  ORGALL: null as PeriodReading | null,
  ORGDATA: null as OrgEntry[] | null,
}

/** `sheet`: a territory's week was read; `org`: everybody's; `busy`: something is being read or written, or no longer. */
export const { changed, whenChanged } = changes<'sheet' | 'org' | 'busy'>()
