// Reads the workbook in which a territory kept its weekly sales before it used this system.
import type { WorkBook } from '@e965/xlsx'
import {
  figureIn,
  isBroken,
  rnSnapWeekEnd,
  rowsOf,
  sum,
  textIn,
  toCents,
  usDate,
  writtenIn,
  type Cell,
} from '../../../session/index.ts'
import { monthOf } from '../../../workbook-reader/runsheet/dates.ts'
import type { Kind } from '../figure.ts'

/** A week in the workbook. A figure that can't be read is undefined, and the stored figure stays. */
export interface BookWeek extends Partial<Record<Kind, number | null>> {
  /** The day in the workbook's row. It may be another one than the day on which weeks end here. */
  date: string
}

export interface Book {
  /** The name of the sheet that was read. */
  sheet: string
  /** The weeks in the workbook, sorted by date. */
  weeks: BookWeek[]
  /** The year's three goals; null where the sheet has none. */
  quota: number | null
  bonus_quota: number | null
  oem_quota: number | null
  /** Each quarter's share of the year, where the sheet splits its quota. */
  split: number[] | null
  /** What can't be read, with its row: "row 12: n/a". */
  unread: string[]
}

/** The cell in a column, such as "H", and a row, from 1 on. */
type CellAt = (column: string, row: number) => Cell

const lowerCaseIn = (value: Cell): string => textIn(value).toLowerCase()

/** The date in a cell. Spreadsheets write dates as a number of days; a time of day is rounded to the nearest day. */
function dayIn(value: Cell): string | null {
  if (typeof value !== 'number' || value < 30_000 || value > 80_000) return null
  return new Date((Math.round(value) - 25_569) * 86_400_000).toISOString().slice(0, 10)
}

/**
 * Whether a text in the column of dates is meant as the date of a week: 12/12, Dec 12, 12 December. Rows with sums have other words in that column.
 */
function isDay(written: string): boolean {
  const [, before, after] = /^(?:(\p{L}+)[.\s]*)?\d{1,2}(?!\d)[-.\s]*(\p{L}+)?/u.exec(written) ?? []
  return /^\d+[-/.]/.test(written) || monthOf(before ?? after ?? '') > 0
}

/** The number in a cell: null if the cell is blank, undefined if it can't be read. */
type FigureAt = (...place: Parameters<CellAt>) => number | null | undefined

/** Reads 0 as null, because the workbook has a 0 in every week that nobody has filled in. */
const blankForZero = (amount: number | null | undefined) =>
  amount === undefined ? amount : toCents(amount ?? 0) || null

const goalOrNull = (amount: number | null | undefined): number | null => (amount && amount > 0 ? amount : null)

/** Each quarter's share of the year's quota; null if the sheet doesn't split the quota. */
function splitOf(at: FigureAt, quota: number | null): number[] | null {
  const amounts = [2, 3, 4, 5].map(row => at('I', row))
  if (!quota || !amounts.every(amount => typeof amount === 'number')) return null
  const shares = amounts.map(amount => Math.round((amount / quota) * 10_000) / 10_000)
  return Math.abs(sum([...shares, -1])) < 0.001 ? shares : null
}

/** Reads the first sheet that has the expected headings and a dated row; null when there is none. */
export function readBook(book: WorkBook): Book | null {
  for (const sheetName of book.SheetNames) {
    const rows = rowsOf(book.Sheets[sheetName]!, column => column > 0)
    const cellAt: CellAt = (column, row) => rows[row - 1]?.[column.charCodeAt(0) - 65] ?? null
    const unread: string[] = []
    const figure: FigureAt = (column, row) =>
      figureIn(cellAt(column, row), written => void unread.push(`row ${row}: ${written}`))
    const isHeading = (row: number) =>
      lowerCaseIn(cellAt('A', row)).trim() === 'date' && lowerCaseIn(cellAt('H', row)).includes('weekly sales')
    /** The row with the headings; 0 if there is none. */
    const headingRow = rows.slice(0, 40).findIndex((_, i) => isHeading(i + 1)) + 1
    // The OEM column may have moved: people insert columns before it.
    const isHeaded = (column: string, name: RegExp) => name.test(lowerCaseIn(cellAt(column, headingRow)))
    const movedTo = ['Q', 'R'].find(column => isHeaded(column, /oem.*sales/))
    /** The letter of the column with the OEM sales. The year's OEM quota is at the top of the column after it. */
    const oemColumn = (!isHeaded('P', /oem|sales/) && movedTo) || 'P'
    const oemQuotaColumn = String.fromCharCode(oemColumn.charCodeAt(0) + 1)
    const seenWeeks = new Set<string>()
    const weeks = rows.flatMap((_, i): BookWeek[] => {
      if (!headingRow || i < headingRow) return []
      const row = i + 1
      const date = dayIn(cellAt('A', row))
      if (date && !seenWeeks.has(rnSnapWeekEnd(date))) {
        seenWeeks.add(rnSnapWeekEnd(date))
        return [{ date, sales: blankForZero(figure('H', row)), oem_sales: blankForZero(figure(oemColumn, row)) }]
      }
      const written = date ? `${usDate(date)} again` : writtenIn(cellAt('A', row))
      if ((isBroken(cellAt('A', row)) || isDay(written)) && (cellAt('H', row) || cellAt(oemColumn, row)))
        unread.push(`row ${row}: ${written}`)
      return []
    })
    if (!weeks.length) continue
    const quota = goalOrNull(figure('I', 1))
    return {
      sheet: sheetName,
      weeks: weeks.toSorted((a, b) => a.date.localeCompare(b.date)),
      quota,
      bonus_quota: goalOrNull(figure('M', 1)),
      oem_quota: goalOrNull(figure(oemQuotaColumn, 1)),
      split: splitOf(figure, quota),
      unread,
    }
  }
  return null
}
