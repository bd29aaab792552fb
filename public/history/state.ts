// What the history page knows: what stores bought and sold in three years, and what the reader has chosen to see of it.
import type { Row } from '../data/index.ts'
import type { Profile, Territory } from '../session/index.ts'
import type { LiveStore } from './live.ts'

export type Segment = 'dealership' | 'independent'
/** `purchases` were invoiced. `revenue` is what stores told the rep that they sold: no invoice proves it, so it is never mixed with purchases. */
export type Metric = 'purchases' | 'revenue'
/** A dealer's year against the one before. `up`: at least as much; `down`: less; `new`: nothing before; `lapsed`: nothing yet this year. */
export type Direction = 'up' | 'down' | 'new' | 'lapsed'

interface YearRow {
  /** The dealer's key: the territory's code, a "|", and the name as the old runsheets spell it. */
  dealer: string
  /** The code of the territory that looks after the dealer now. */
  territory_code: string | null
  year: number
  /** What the dealer bought or sold in each month, from January on. All sums are made from these twelve amounts. */
  months: number[]
}

/** What a dealer bought in a year, without the incentives that are billed with the goods and paid back to the dealer's people. */
export interface PurchaseRow extends YearRow {
  /** Month by month, how many calls the old runsheets have or, if `isLive`, how many are known from this system's own documents. */
  visits: number[]
  /** Whether the purchases are known from this system's own documents. */
  isLive: boolean
}

/** What a dealer says it sold of a product in a year, its months at the corrected price. */
export interface SalesRow extends YearRow {
  dealer_name: string
  /** The product's key: a part number, or `as:` and the name that several parts are reported under. */
  product: string
  product_code: string | null
  product_name: string | null
  /** The months as the old runsheet has them, before a price was corrected. */
  monthly: number[]
  /** The sum of the year in dollars, as the old runsheet has it. */
  total: number
  /** What the dealer charged for one service, as the old runsheet has it; null if the runsheet doesn't say how many services there were. */
  price: number | null
  /** How many services were sold, and what the goods for one cost the dealer. */
  units: number | null
  unit_cost: number | null
}

/** A store in the sales of earlier years, which may be no account here. */
export interface Dealer {
  /** The territory's code, a "|", and the name as the old runsheets spell it. */
  key: string
  /** The present name of the dealer's store or, without one, that on the old runsheets. */
  name: string
  /** The code of the territory that looks after the dealer now. */
  terr: string | null
  territory_id: string | null
  /** The account that the dealer was matched with. */
  account_id: string | null
  segment: Segment | null
  manufacturer: string | null
  dealer_group: string | null
  /** Whether the dealer is known from this system's own documents alone. */
  isLiveOnly?: true
  /** The last year that the old runsheets have for the dealer. From that year on, this system's own documents count, too. */
  sheetsTo?: number
  /** Whether other people look after this dealer, so that this login doesn't read its documents. */
  isFar?: true
}

export type Correction = Row<'rn_history_price_adjust'>
/** A group of dealers that people have put together. */
export type ReportGroup = Row<'rn_report_groups'>
/** A store that this page can be opened for. */
type Store = Pick<Row<'accounts'>, 'id' | 'name'>

export const nothingRead = () => ({
  /**
   * Which view the page shows, fixed as long as it is open. `report`: everything, from all territories down to one product. `store`: a store's own
   * login on one store. `rep`: the same page of one account, for those who look after it. `stores`: all that a store's login oversees.
   */
  VIEW: 'report' as 'report' | 'store' | 'rep' | 'stores',
  /** The account shown, in the views of one store. */
  STORE: null as string | null,
  /** For a store's login, all stores that it may see; for other people, the one account shown. */
  STORES: [] as Store[],
  /** Whether the store shown is the login's own store. Only then may the login type figures on the page. */
  HOME: false,
  /** The key of the dealer that was matched with the store shown. */
  MINE: null as string | null,

  /** All territories of the distributor. */
  TERRS: [] as Territory[],
  /** What dealers bought, a row for each dealer and year. */
  PURCHASES: [] as PurchaseRow[],
  /** What dealers say they sold, a row for each dealer, product and year. */
  SALES: [] as SalesRow[],
  /** Whether what dealers sold was ever read, and why the last attempt failed. It is read after the first drawing. */
  SOLD: { isRead: false, error: null as string | null },
  /** The dealers by their keys, in the order in which they were read. */
  DEALERS: new Map<string, Dealer>(),
  /** The years that there are figures for, the newest first. */
  YEARS: [] as number[],
  /** Corrected prices, by dealer, product and year (`correctionKey`); null until they are read. Until then, nobody can correct a price. */
  CORRECTIONS: null as Map<string, Correction> | null,
  /** Tells whether this login reads a dealer's documents; null if it reads those of every dealer, or if that is not known. */
  REACHES: null as ((dealer: Dealer) => boolean) | null,
  /** Whether this login sees the figures of every territory, and not only of its own. */
  EVERYWHERE: true,
  /** This system's own documents: what stores bought on them, and on how many calls; whether they were ever read, and why the last try failed. */
  LIVE: { stores: [] as LiveStore[], calls: 0, isRead: false, error: null as string | null },
  /**
   * By year, the last month in which enough dealers bought for a fair comparison with the year before. All dealers of the distributor count, also on
   * the page of one store.
   */
  FULL_TO: {} as Record<number, number>,
  /** Whether test documents count in the figures on the screen. */
  WITH_TEST: false,
  /** Whether “count test documents” is ticked. The figures follow once the documents have been read. */
  WANTS_TEST: false,

  /** Groups of dealers that people have put together. */
  GROUPS: [] as ReportGroup[],
  /** The keys of the dealers in the chosen group, or of all stores that a store's login oversees. */
  MEMBERS: new Set<string>(),
})
export const page = { ME: null as Partial<Profile> | null, ...nothingRead() }

/** What the reader has chosen to see. */
export const nothingChosen = () => ({
  /** The next four fields hold a territory's code, a dealer's key, a product's key and a group's id. */
  terr: null as string | null,
  dealer: null as string | null,
  product: null as string | null,
  group: null as string | null,
  metric: 'purchases' as Metric,
  year: 0,
  segment: null as Segment | 'all' | null,
  direction: null as Direction | null,
  /** In the report on the whole organization: whether accounts or territories are ranked, and how many of the accounts show. */
  top: 'acct' as 'acct' | 'terr',
  more: 50,
})
export const chosen = nothingChosen()

/** Whether this is the page of one store, for its own people or for those who look after it. */
export const isStorePage = (): boolean => page.VIEW === 'store' || page.VIEW === 'rep'
