// Reads dates as people leave them in their workbooks: in one cell or in three, as numbers or words, or as the count of days that a spreadsheet
// stores for a date.
import { textIn, writtenIn } from '../../session/workbook/figure.ts'
import type { Cell } from '../../session/workbook/workbook.ts'

type Value = Cell | undefined

const dayMs = 86_400_000

/** The day from which spreadsheets count their days. */
const dayZero = Date.UTC(1899, 11, 30)

/** A cell's value as the spreadsheet stores it: a date becomes its count of days. */
const asStored = (value: Value): Value => (value instanceof Date ? (value.getTime() - dayZero) / dayMs : value)

/**
 * The date behind a spreadsheet's count of days, without the time. Null for anything else, also for a count that would be before 1954 or after 2064.
 */
export function dayOfSerial(value: Value): string | null {
  const days = asStored(value)
  return typeof days === 'number' && days >= 20_000 && days < 60_001
    ? new Date(dayZero + Math.floor(days) * dayMs).toISOString().slice(0, 10)
    : null
}

const months = 'january february march april may june july august september october november december'.split(' ')

/** The number of the month whose name begins with this word, such as "Jan"; 0 for any other word. */
export const monthOf = (word: string): number =>
  word.length < 3 ? 0 : months.findIndex(month => month.startsWith(word.toLowerCase())) + 1

/** A date as text. Whether its month has that day isn't checked here. */
const isoOf = (year: number, month: number, day: number): string | null =>
  month >= 1 && month <= 12 && day >= 1 && day <= 31
    ? [year < 100 ? 2000 + year : year, month, day].map(part => String(part).padStart(2, '0')).join('-')
    : null

/** Whether a word names the month that ends on this day. */
export const endsMonth = (word: string, day: string | null): boolean =>
  !!day &&
  monthOf(word.replace(/\W+20\d\d$/, '')) === Number(day.slice(5, 7)) &&
  new Date(Date.parse(day) + dayMs).getUTCDate() === 1

const wholeDate =
  /^(\d{1,4}|\p{L}+)\.?[-/\s]+(\d{1,2}|\p{L}+)\.?[-/,\s]+(\d{1,4})(?:[\sT]+\d+:[\d:.]+(?:\s*[ap]m)?)?$/iu

/** A whole date in one cell: 1/9/26, 2026-01-09, Jan 9, 2026, with or without a time. */
function dayIn(value: Value): string | null {
  const [, a, b, c] = wholeDate.exec(typeof value === 'string' ? value.trim() : '') ?? []
  if (!a || !b || !c) return dayOfSerial(value)
  if (/^\d{3,}$/.test(a)) return isoOf(Number(a), Number(b), Number(c))
  return monthOf(b) ? isoOf(Number(c), monthOf(b), Number(a)) : isoOf(Number(c), monthOf(a) || Number(a), Number(b))
}

/** The year (`part` is 0), the month (1) or the day (2) in a cell. The cell may hold a whole date, even if it shows only the month. */
function datePartIn(value: Value, part: 0 | 1 | 2): number | null {
  const day = dayIn(value)
  if (day) return Number(day.split('-')[part])
  const text = textIn(asStored(value))
  // "3/4" has more than one figure, so it is neither a month nor a day.
  const [, figure] = /^['’]?(\d+)\D*$/.exec(text) ?? []
  return figure ? Number(figure) : (part === 1 && monthOf(text.replace(/\.$/, ''))) || null
}

/** Whether a cell says anything. A 0 is a blank that a formula has copied. */
export const isWritten = (value: Value): boolean => !['', '0'].includes(writtenIn(asStored(value)))

const daysApart = (one: string, other: string) => Math.abs(Date.parse(one) - Date.parse(other))

/** A date in the cells of its month, its day and its year. Where the year can't be read, the week ending says which one it was. */
export function dateIn(cells: Value[], week: string | null): string | null {
  const written = cells.filter(isWritten)
  const whole = written.length === 1 ? dayIn(written[0]) : null
  if (whole) return whole
  const [month, day, year] = [datePartIn(cells[0], 1), datePartIn(cells[1], 2), datePartIn(cells[2], 0)]
  if (!month || !day) return null
  if (year !== null) return isoOf(year, month, day)
  /** The date in the year of the week ending, in the year before and in the year after. */
  const candidates = week ? [0, -1, 1].flatMap(more => isoOf(Number(week.slice(0, 4)) + more, month, day) ?? []) : []
  return candidates.toSorted((a, b) => daysApart(a, week!) - daysApart(b, week!))[0] ?? null
}
