// Works out every figure of the report from the rows that the page has read, for the territory, dealers or product that are chosen.
import { rnToday, sum } from '../session/index.ts'
import { html, type Markup } from '../theme/index.ts'
import { MON, pct } from './formats.ts'
import { noMonths, segmentOf } from './rows.ts'
import {
  chosen,
  page,
  type Dealer,
  type Direction,
  type Metric,
  type PurchaseRow,
  type SalesRow,
  type Segment,
} from './state.ts'
import type { Target } from './target.ts'

type AnyRow = PurchaseRow | SalesRow
/** Tells whether a row, with a dealer's purchases or sales of one year, counts in a sum. */
type Filter = (row: AnyRow) => boolean

/** One dealer, territory or product with its figures, shown as a row of a ranked table, a bar or a slice. */
export interface Ranked {
  name: string
  /** Shown instead of the name in charts. */
  label?: string
  /** How many dealers a territory has. */
  dealers?: number
  /**
   * `ytd`: the sum of the months that are compared with the year before, so without the running month; while none can be compared, of all months.
   * `pytd`: the same months of the year before; for sales, only up to the last month that the dealer has reported this year. `prior`: all of the year
   * before.
   */
  ytd: number
  pytd: number
  prior: number
  /** How many calls there were in the whole year. */
  visits: number
  /** The code of the dealer's territory or, in a row that stands for a territory, its own. */
  terr?: string | null
  /** Whether the year's documents were not read, so that some purchases and calls may be missing. */
  isUnread?: boolean
  /** Whether the documents of the year before were not read. */
  isUnreadBefore?: boolean
  /** Whether no month of the year can be compared with the year before yet. */
  isAlone?: boolean
  /** Where a press on the row, the bar or the slice leads. */
  data: Target
}

/** The words for dealerships, for independents, and for both. */
const SEGW: Record<Segment | 'all', { title: string; one: string; many: string }> = {
  dealership: { title: 'Dealerships', one: 'dealership', many: 'dealerships' },
  independent: { title: 'Independents', one: 'independent shop', many: 'independent shops' },
  all: { title: 'Accounts', one: 'account', many: 'accounts' },
}

export const isSegment = (key: unknown): key is Segment | 'all' => typeof key === 'string' && Object.hasOwn(SEGW, key)

/** How lists and charts show whether a dealer grows. */
export const DIR: Record<Direction, { label: string; colour: string }> = {
  up: { label: 'Growing', colour: '#34d399' },
  down: { label: 'Declining', colour: '#ef5b5b' },
  new: { label: 'New this year', colour: '#3da5ff' },
  lapsed: { label: 'Nothing yet this year', colour: '#8a98ad' },
}

/**
 * Whether the report is narrowed to dealerships or independents. The report on one account never is, nor the report on a group, because somebody has
 * chosen its members by hand.
 */
export const segOn = (): boolean =>
  page.VIEW === 'report' && !chosen.dealer && !chosen.group && !!chosen.segment && chosen.segment !== 'all'

const segPass = ({ dealer }: Pick<AnyRow, 'dealer'>): boolean =>
  !segOn() || segmentOf(page.DEALERS.get(dealer)) === chosen.segment

/** The words for the accounts in the report: dealerships, independents, or both. */
export const segWords = (): (typeof SEGW)['all'] => SEGW[segOn() ? chosen.segment! : 'all']
export const segPlural = (): string => (page.VIEW === 'stores' ? 'stores' : segWords().many)

/** Whether a row belongs to what is chosen. Purchases are not known by product: with a product chosen, all purchases of the dealer count. */
export const inScope: Filter = row =>
  (!chosen.terr || row.territory_code === chosen.terr) &&
  (!chosen.dealer || row.dealer === chosen.dealer) &&
  (!chosen.group || page.MEMBERS.has(row.dealer)) &&
  (!chosen.product || !('product' in row) || row.product === chosen.product) &&
  segPass(row)

/** The dealers of the chosen territory, group and segment (dealerships or independents). */
export const scopedDealers = (): Dealer[] =>
  [...page.DEALERS.values()].filter(
    dealer =>
      (!chosen.terr || dealer.terr === chosen.terr) &&
      (!chosen.group || page.MEMBERS.has(dealer.key)) &&
      (!segOn() || segmentOf(dealer) === chosen.segment),
  )

const rowsOf = (metric: Metric): AnyRow[] => (metric === 'purchases' ? page.PURCHASES : page.SALES)

const addTo = (months: number[], more: readonly number[]): void => more.forEach((figure, i) => (months[i]! += figure))

/** The chosen figure, or that of `metric`, in each month of a year: the sums of all rows that `passes` lets through. */
export function monthsOf(year: number, passes: Filter, metric: Metric = chosen.metric): number[] {
  const months = noMonths()
  for (const row of rowsOf(metric)) if (row.year === year && passes(row)) addTo(months, row.months)
  return months
}

/** The sum of the first `upto` months. It is rounded, so that a sale that was taken back leaves 0 and no tiny fraction. */
export const sumTo = (months: readonly number[], upto = 12): number =>
  Math.round(months.slice(0, upto).reduce((total, month) => total + month, 0) * 1e4) / 1e4

/** How many calls there were. After a store's last call on the old runsheets, those count on which it bought something by this system's documents. */
export const visitsOf = (year: number, passes: Filter): number =>
  sum(page.PURCHASES.map(row => (row.year === year && passes(row) ? sumTo(row.visits) : 0)))

// Kept until purchases or sales change: for each year, the last month that enough dealers have reported; and for each dealer, its months.
let lastReported = new Map<number, number>()
let byDealer: Record<Metric | 'visits', Map<string, Map<number, number[]>>> | null = null

/** Forgets what was worked out from purchases and sales. To be called whenever they have changed, or the prices of the sales. */
export function forgetFigures(): void {
  lastReported = new Map()
  byDealer = null
}

/** How many dealers have reported their sales, for each month of a year. */
function reportersIn(year: number): number[] {
  /** For each month, the dealers that have reported sales. */
  const dealers = Array.from({ length: 12 }, () => new Set<string>())
  for (const row of page.SALES) {
    if (row.year === year) row.months.forEach((figure, i) => figure > 0 && dealers[i]!.add(row.dealer))
  }
  return dealers.map(({ size }) => size)
}

/**
 * The last month that enough dealers have reported: at least half as many as have reported the busiest of the last twelve months. 0 if there is none
 * yet; 12 if nobody has reported any of those twelve months.
 */
function lastReportedMonth(year: number): number {
  const known = lastReported.get(year)
  if (known !== undefined) return known
  /** For each month, how many dealers have reported it. */
  const months = reportersIn(year)
  const monthsBegun = months.findLastIndex(count => count > 0) + 1
  const peak = Math.max(...months, ...reportersIn(year - 1).slice(monthsBegun))
  const last = peak ? months.findLastIndex(count => count > 0 && count >= peak * 0.5) + 1 : 12
  lastReported.set(year, last)
  return last
}

/** How many months of a year are over. */
function monthsOver(year: number): number {
  const [thisYear, month] = rnToday().split('-').map(Number) as [number, number]
  return year < thisYear ? 12 : month - 1
}

/** The last month that a dealer has reported its sales for; 0 for none. */
const reportedTo = (dealer: string, year: number): number =>
  dMonths(dealer, year, 'revenue').findLastIndex(month => month !== 0) + 1

/** How many months of a dealer's year are compared with the year before. For sales, only those that it has reported. */
export const comparedMonthCount = (
  dealer: string,
  year: number,
  upto: number,
  metric: Metric = chosen.metric,
): number => (metric === 'purchases' ? upto : Math.min(upto, reportedTo(dealer, year)))

/**
 * The chosen figure, added up over the first `upto` months of the year before `year`. For sales, a dealer counts only up to the last month that it
 * has reported in `year`.
 */
export function sumOfYearBefore(year: number, upto: number): number {
  if (chosen.metric === 'purchases') return sumTo(monthsOf(year - 1, inScope), upto)
  const rows = page.SALES.filter(row => row.year === year - 1 && inScope(row))
  return sum(rows.map(({ dealer, months }) => sumTo(months, comparedMonthCount(dealer, year, upto))))
}

/**
 * How many months of a year are compared with those of the year before; 0 while none can be. The month that is still running never is. For sales, a
 * month also has to be reported by enough dealers: that takes weeks, and until then it would count as 0 against a full one. For one dealer its own
 * reports decide, so that the store and its rep see the same.
 */
export function activeMonths(year: number, metric: Metric = chosen.metric): number {
  const monthsComparable = Math.min(monthsOver(year), page.FULL_TO[year] ?? 12)
  if (metric === 'purchases') return monthsComparable
  return Math.min(
    monthsComparable,
    ...(chosen.dealer ? [reportedTo(chosen.dealer, year)] : [lastReportedMonth(year), lastReportedMonth(year - 1)]),
  )
}

/** The last month of a year in which the chosen dealers have bought anything; 0 for none. */
export const lastDataMonth = (year: number): number =>
  page.PURCHASES.reduce((last, row) => {
    const months = row.year === year ? row.months.findLastIndex(cost => cost !== 0) + 1 : 0
    return months > last && inScope(row) ? months : last
  }, 0)

/** Says that the running month has purchases already, and isn't counted. */
export function partialWords(year: number, upto: number): string {
  const last = lastDataMonth(year)
  return upto && last > upto ? ` · ${MON[last - 1]} partial, left out` : ''
}

/** The months that are compared with the year before, in words: "Jan – Aug". */
export function spanWords(upto: number): string {
  if (!upto) return 'so far'
  return upto === 12 ? 'full year' : upto === 1 ? 'Jan' : `Jan – ${MON[upto - 1]}`
}

/** The sum of the months that are compared with the year before; while none can be, of the whole year. */
export const soFar = (months: readonly number[], upto: number): number => sumTo(months, upto || 12)

const noFigures: readonly number[] = noMonths()

/** Adds up the months of each dealer and year, for `byDealer`. */
function sumByDealer(): NonNullable<typeof byDealer> {
  const sums = { purchases: new Map(), revenue: new Map(), visits: new Map() } as NonNullable<typeof byDealer>
  /** The twelve months of a row's dealer and year, to be added to. */
  const monthsIn = (figures: Map<string, Map<number, number[]>>, { dealer, year }: AnyRow): number[] => {
    let years = figures.get(dealer)
    if (!years) figures.set(dealer, (years = new Map<number, number[]>()))
    let months = years.get(year)
    if (!months) years.set(year, (months = noMonths()))
    return months
  }
  for (const row of page.PURCHASES) {
    addTo(monthsIn(sums.purchases, row), row.months)
    addTo(monthsIn(sums.visits, row), row.visits)
  }
  for (const row of page.SALES) addTo(monthsIn(sums.revenue, row), row.months)
  return sums
}

/** A dealer's figure for each month of a year: the chosen one, unless `metric` names another. */
export const dMonths = (dealer: string, year: number, metric: Metric | 'visits' = chosen.metric): readonly number[] =>
  (byDealer ??= sumByDealer())[metric].get(dealer)?.get(year) ?? noFigures

/**
 * Whether documents are missing in a dealer's figures of a year: this login can't read those of dealers that other people look after, and without
 * signal it reads none. The years before `sheetsTo` are on the old runsheets alone.
 */
const isUnread = ({ isFar, sheetsTo = 0 }: Dealer, year: number): boolean =>
  (isFar || !page.LIVE.isRead) && year >= sheetsTo

/** Whether unread documents would add to the chosen figure. Sales are never on documents, so only purchases are affected. */
export const isUnknown = (row: Pick<Ranked, 'isUnread'>): boolean => !!row.isUnread && chosen.metric === 'purchases'

type Sums = Pick<Ranked, 'ytd' | 'pytd' | 'prior' | 'visits' | 'isUnread' | 'isUnreadBefore' | 'isAlone'>

/**
 * Adds up several rows. If this login can't read some documents of a year, the year's sum is 0: the part from the old runsheets would pass for the
 * whole. Without signal, that part is all there is, and it is shown as such.
 */
export function addUp(rows: Sums[]): Sums {
  const isUnread = rows.some(row => row.isUnread)
  const isUnreadBefore = rows.some(row => row.isUnreadBefore)
  /** `isPart`: whether some of the figures are missing, because documents were not read. */
  const sum = (of: 'ytd' | 'pytd' | 'prior' | 'visits', isPart: boolean) =>
    isPart && page.LIVE.isRead ? 0 : rows.reduce((total, row) => total + row[of], 0)
  return {
    ytd: sum('ytd', isUnknown({ isUnread })),
    pytd: sum('pytd', isUnknown({ isUnread: isUnreadBefore })),
    prior: sum('prior', isUnknown({ isUnread: isUnreadBefore })),
    visits: sum('visits', isUnread),
    isUnread,
    isUnreadBefore,
    isAlone: rows.every(row => row.isAlone),
  }
}

/** `upto`: how many months are compared with those of the year before. */
export function rowForDealer(dealer: Dealer, year: number, upto: number): Ranked {
  const monthsCompared = comparedMonthCount(dealer.key, year, upto)
  const sums = {
    ytd: soFar(dMonths(dealer.key, year), upto),
    pytd: sumTo(dMonths(dealer.key, year - 1), monthsCompared),
    prior: sumTo(dMonths(dealer.key, year - 1)),
    visits: sumTo(dMonths(dealer.key, year, 'visits')),
    isUnread: isUnread(dealer, year),
    isUnreadBefore: isUnread(dealer, year - 1),
    isAlone: !monthsCompared,
  }
  return {
    name: dealer.name,
    terr: dealer.terr,
    data: { dealer: dealer.key, terr: dealer.terr },
    ...addUp([sums]),
  }
}

/** How the year compares with the one before; null if that isn't known, or if there was nothing in either. */
export function dirOf(row: Pick<Ranked, 'ytd' | 'pytd' | 'isUnread' | 'isAlone'>): Direction | null {
  const { ytd, pytd } = row
  if (isUnknown(row) || row.isAlone) return null
  // The rounded percentage decides, because it is shown beside the row: +0% must not count as a decline.
  if (ytd > 0) return pytd > 0 ? (pct(ytd, pytd)! >= 0 ? 'up' : 'down') : 'new'
  return pytd > 0 ? 'lapsed' : null
}

/** Whether a row shows while the lists are narrowed, for instance to growing dealers. */
export const dirPass = (row: Ranked): boolean => !chosen.direction || dirOf(row) === chosen.direction

/** Says that a list shows only the growing dealers, for instance, and offers to show all. */
export const dirNote = (): Markup | null =>
  chosen.direction &&
  html` <span class="gold">Showing ${DIR[chosen.direction].label.toLowerCase()} only</span> ·
    <button type="button" class="plain" data-all>show all</button>.`
