// Reads a store's commission report: what everybody sold in one period, and what that has earned them by the store's own system.
import type { WorkSheet } from '@e965/xlsx'
import {
  figureIn,
  isBroken,
  rnIsRealDate,
  rowsOf,
  textIn,
  toCents,
  toThousandth,
  withoutUnit,
  writtenIn,
  type Cell,
  type Unit,
} from '../../../session/index.ts'

/** A tab of the workbook that holds a commission report. */
export interface Tab {
  name: string
  rows: Cell[][]
}

/** A line of the commission report: how much somebody, or the parts department, sold of one service. */
export interface SoldLine {
  /** The section of the commission report: ADV, TEC, PART or another one. */
  type: string
  /** The seller's number and name in the store's system. */
  code: string
  who: string
  /** The service that was sold, by its part number and its name. */
  part_no: string
  name: string
  qty: number
  /** The dollars that the commission report pays for one service, and for all `qty` of them. */
  rate: number
  amount: number
}

/** What the lines of a section add up to, in services or in dollars, and what the report's own subtotal for it says; null where it has none. */
export interface SubtotalCheck {
  readSum: number
  stated: number | null
}

/** A commission report that was read. `file`: its file's name. `period`: the days that it covers, as the report writes them. */
export interface Report {
  file: string
  title: string
  period: string
  /** The first and the last day that the report covers, as 2026-03-31; null if they can't be read. */
  period_start: string | null
  period_end: string | null
  /** The store that the commission report names. */
  dealership: string
  lines: SoldLine[]
  /** By the `type` of a section: its services, and its money, each as the lines add up and as the report itself says. */
  services: Map<string, SubtotalCheck>
  money: Map<string, SubtotalCheck>
  /** The amount that the report itself states as each payee's subtotal, by `payeeKey`. */
  payees: Map<string, number>
  /** Cells that can't be read, by row. */
  unread: string[]
}

export const tabOf = (name: string, sheet: WorkSheet): Tab => ({ name, rows: rowsOf(sheet, () => true) })

/** The key of a payee in a commission report: the section, and the payee's number in the store's system. */
export const payeeKey = ({ type, code }: Pick<SoldLine, 'type' | 'code'>): string => `${type}|${code}`

const isoOf = (month: string, day: string, year: string) =>
  `${year.padStart(4, '20')}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`

/** The first and last day of a period. They are rearranged as text, because a time zone could move a `Date` by a day. */
export function splitPeriod(text: string): Pick<Report, 'period_start' | 'period_end'> {
  const date = String.raw`(\d{1,2})/(\d{1,2})/(\d{4}|\d\d)\b`
  const [, a, b, c, d, e, f] = new RegExp(`${date}\\s*[-–]\\s*${date}`).exec(text) ?? []
  const [period_start, period_end] = f ? [isoOf(a!, b!, c!), isoOf(d!, e!, f)] : []
  return rnIsRealDate(period_start) && rnIsRealDate(period_end)
    ? { period_start: period_start!, period_end: period_end! }
    : { period_start: null, period_end: null }
}

/** The first tab whose name, in small letters, passes `isIt`. */
const findTab = (tabs: Tab[], isIt: (name: string) => boolean) =>
  tabs.find(({ name }) => isIt(name.trim().toLowerCase()))

/** The commission report's title and period, from its tab "Parameters". The file's name only tells on which day the report was run. */
function titleAndPeriod(tabs: Tab[]): Pick<Report, 'title' | 'period'> {
  const about = { title: '', period: '' }
  for (const row of findTab(tabs, name => name === 'parameters')?.rows ?? []) {
    const [what = '', value = ''] = row.map(textIn)
    if (/date range/i.test(what)) about.period = value
    if (/^report/i.test(what)) about.title = value
  }
  return about
}

const addTo = (sums: Map<string, number>, key: string, amount: number) => sums.set(key, (sums.get(key) ?? 0) + amount)

/**
 * Compares what was read of each section with the commission report's subtotal for it. The report's grand total proves nothing: it may repeat one
 * section's figure.
 */
function checkSubtotals(
  lines: SoldLine[],
  figure: 'qty' | 'amount',
  stated: Map<string, number>,
): Map<string, SubtotalCheck> {
  const round = figure === 'qty' ? toThousandth : toCents
  // What the lines that were read add up to, by section.
  const mine = new Map<string, number>()
  for (const line of lines) addTo(mine, line.type, line[figure])
  return new Map(
    [...mine].map(([type, sum]) => [
      type,
      { readSum: round(sum), stated: stated.has(type) ? round(stated.get(type)!) : null },
    ]),
  )
}

/** Reads the tabs of a commission report; null where there is nothing to read. */
export function readReport(file: string, tabs: Tab[]): Report | null {
  const [, ...rows] = (findTab(tabs, name => name.startsWith('hyperbi')) ?? tabs[0])?.rows ?? []
  if (!rows.length) return null
  const about = titleAndPeriod(tabs)
  const lines: SoldLine[] = []
  // The commission report's own subtotals: the services and the money of each section, and the money of each payee.
  const statedServices = new Map<string, number>()
  const statedMoney = new Map<string, number>()
  const statedByPayee = new Map<string, number>()
  const unread: string[] = []
  let dealership = ''
  for (const [i, row] of rows.entries()) {
    const [, store = '', type = '', code = '', who = '', name = '', , , part_no = ''] = row.map(textIn)
    if (!type) continue
    const note = (written: string) => void unread.push(`row ${i + 2}: ${written}`)
    // Leaves out a line whose code or service name can't be read. Without the code nobody can tell whose line it is, and without the name it would
    // pass for a subtotal.
    const brokenCell = [row[3], row[5]].find(isBroken)
    if (brokenCell) {
      note(writtenIn(brokenCell))
      continue
    }
    const figureAt = (column: number, unit: Unit) => figureIn(withoutUnit(row[column], unit), note)
    const [qty, rate, statedAmount] = [figureAt(6, 'pieces'), figureAt(7, 'money'), figureAt(10, 'money')]
    if (name) {
      if (qty == null || rate === undefined || statedAmount === undefined) continue
      dealership ||= store
      // The stated amount counts, not quantity times rate: the store's system may round, or adjust a line.
      const amount = statedAmount ?? qty * (rate ?? 0)
      lines.push({ type, code, who, part_no, name, qty, rate: rate ?? 0, amount })
    } else if (code) {
      if (statedAmount != null) statedByPayee.set(payeeKey({ type, code }), statedAmount)
    } else {
      if (qty != null) addTo(statedServices, type, qty)
      if (statedAmount != null) addTo(statedMoney, type, statedAmount)
    }
  }
  return {
    file,
    ...about,
    ...splitPeriod(about.period),
    dealership,
    lines,
    services: checkSubtotals(lines, 'qty', statedServices),
    money: checkSubtotals(lines, 'amount', statedMoney),
    payees: statedByPayee,
    unread,
  }
}
