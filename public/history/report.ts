// The figures that all cards of the report are drawn from.
import { activeMonths, addUp, inScope, monthsOf, rowForDealer, scopedDealers, type Ranked } from './figures.ts'
import { chosen } from './state.ts'

export interface Report {
  year: number
  /** How many months from January on are compared with those of the year before. */
  upto: number
  /** What the chosen figure is called. */
  figureName: 'Purchases' | 'Revenue'
  /** The chosen figure of all that the report covers, month by month: in `year` (`cur`), and in the two years before it. */
  cur: number[]
  prev: number[]
  prev2: number[]
  /** A row for each dealer in the chosen territory, group and segment (dealerships or independents), even while the report is on one dealer. */
  rows: Ranked[]
  /** Whether there is a dealer in the report whose documents of the year were not read. */
  isUnread: boolean
  /** Whether there is a dealer in the report whose documents of the year before were not read. */
  isUnreadBefore: boolean
}

export function reportOf(): Report {
  const { year, metric } = chosen
  const upto = activeMonths(year)
  const [cur, prev, prev2] = [0, 1, 2].map(ago => monthsOf(year - ago, inScope)) as [number[], number[], number[]]
  const rows = scopedDealers().map(dealer => rowForDealer(dealer, year, upto))
  const { isUnread = false, isUnreadBefore = false } = addUp(
    rows.filter(row => !chosen.dealer || row.data.dealer === chosen.dealer),
  )
  const figureName = metric === 'purchases' ? 'Purchases' : 'Revenue'
  return { year, upto, figureName, cur, prev, prev2, rows, isUnread, isUnreadBefore }
}
