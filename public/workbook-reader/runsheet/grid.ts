// Finds the parts and the calls on a runsheet, for the import, which reads it, and for the page "Excel cards", which writes on it. People insert rows
// and columns there, so parts are found by their numbers, and calls by their dates.
import { figureIn, withoutUnit, writtenIn } from '../../session/workbook/figure.ts'
import { UNANSWERED, type Cell } from '../../session/workbook/workbook.ts'
import { cell, type Rows } from './cells.ts'
import { dateIn, dayOfSerial, endsMonth, isWritten } from './dates.ts'

/** The columns that hold a call's date, and the end of its payout week (`week`). Columns are counted from 1, as rows are. */
export interface DateColumns {
  week: number
  month: number
  day: number
  year: number
}

/** Where a runsheet has its parts and its dates. */
export interface GridLayout {
  /** The number of the row that has the part numbers. */
  heads: number
  /** The columns of the parts that the store carries, from left to right. */
  columns: { column: number; part_no: string }[]
  /** The numbers of the columns that hold the dates. */
  dates: DateColumns
  /** Whether something confirms the columns of the dates: a heading, the calls, or the places that the runsheet template has for them. */
  areDatesSure: boolean
}

/** The number of the row that has the part numbers in the runsheet template. */
export const usualHeadRow = 7

/** Answers which of the parts that the store carries is named in a cell; undefined for any other cell. */
type PartAt = (row: number, column: number) => string | undefined

function headingsOf(rows: Rows, partAt: PartAt): Pick<GridLayout, 'heads' | 'columns'> {
  const columnsIn = (row: number): GridLayout['columns'] =>
    (rows[row - 1] ?? []).slice(0, 200).flatMap((_, i) => {
      const part_no = i < 2 ? undefined : partAt(row, i + 1)
      return part_no === undefined ? [] : { column: i + 1, part_no }
    })
  let [heads, columns] = [usualHeadRow, columnsIn(usualHeadRow)]
  for (let row = 1; row <= 12; row++) {
    const found = columnsIn(row)
    if (found.length > columns.length) [heads, columns] = [row, found]
  }
  return { heads, columns }
}

/** Finds the columns of the dates: by their headings, or else by what is below. Month, day and year are side by side, to the left of the parts. */
function datesOf(rows: Rows, heads: number, first: number): Pick<GridLayout, 'dates' | 'areDatesSure'> {
  const columnsBefore = Array.from({ length: first - 1 }, (_, i) => i + 1)
  const headedColumn = (name: RegExp) => columnsBefore.find(column => name.test(cell(rows, heads, column)))
  const below = rows.slice(heads)
  /** The column for which `count` answers most; `usual` if no other one beats it. */
  const columnWithMost = (usual: number, count: (column: number) => number) =>
    columnsBefore.reduce((best, each) => (count(each) > count(best) ? each : best), usual)

  /** The column whose heading names the weeks; undefined if there is none. */
  const headedWeek = headedColumn(/^(week|w\s*\/\s*e)/i)
  const countWeeks = (column: number) => below.filter(row => dayOfSerial(row[column - 1])).length
  // If no heading names the weeks, the second column is tried first, where the runsheet template has them. Another column may hold even more whole
  // dates: those of the calls.
  const weekColumn = headedWeek ?? (countWeeks(2) ? 2 : columnWithMost(2, countWeeks))

  /** Counts the rows that have a date in this column and the next two. */
  const countDates = (from: number) =>
    below.filter(row => {
      const cells = row.slice(from - 1, Math.min(from + 2, first - 1))
      const date = cells.length === 3 && cells.every(isWritten) ? dateIn(cells, null) : null
      // Only likely years count: the counts beside the dates would often pass for a day and a year.
      return !!date && date >= '2015' && date < '2065'
    }).length
  /** The first of the three columns side by side that hold the most dates. */
  const from = columnWithMost(Math.max(1, Math.min(4, first - 3)), countDates)
  /** The columns that are headed "Month", "Day" and "Year". */
  const labels = [headedColumn(/^month$/i), headedColumn(/^day$/i), headedColumn(/^year$/i)].filter(
    column => column !== undefined,
  )
  const [monthColumn, dayColumn, yearColumn] = (labels.length === 3 ? labels : [from, from + 1, from + 2]) as [
    number,
    number,
    number,
  ]

  /** Whether the parts begin in the column where the runsheet template has them. */
  const isUsual = first === 7
  const isRead = (cells: Cell[]) => !cells.some(isWritten) || !!dateIn(cells, null)
  return {
    dates: { week: weekColumn, month: monthColumn, day: dayColumn, year: yearColumn },
    areDatesSure:
      ![monthColumn, dayColumn, yearColumn].includes(weekColumn) &&
      (headedWeek !== undefined || countWeeks(weekColumn) > 0 || isUsual) &&
      (labels.length === 3 ||
        countDates(from) > 0 ||
        (isUsual && below.every(row => isRead(row.slice(from - 1, from + 2))))),
  }
}

/** Where the sheet has its parts and its dates; null where it names none of the parts. */
export function layoutOf(rows: Rows, partAt: PartAt): GridLayout | null {
  const { heads, columns } = headingsOf(rows, partAt)
  const [first] = columns
  return first ? { heads, columns, ...datesOf(rows, heads, first.column) } : null
}

/** A call on a runsheet. */
export interface GridCall {
  /** The row of the call's counts. */
  row: number
  /** The row of the call's fills, the quantities that were put onto the shelf: usually the row below the counts, and null if that row is gone. */
  fills: number | null
  /** Null if the date can't be read, or if only the week ending is written. */
  date: string | null
  /** The end of the payout week, as the runsheet has it; null if none can be read. */
  week: string | null
  /** What is written in place of the call's date, if it can't be read as a date. */
  unread: string
}

const isFigure = (value: Cell | undefined): boolean =>
  typeof figureIn(withoutUnit(value, 'pieces'), () => null) === 'number'
const isWord = (value: Cell): boolean => typeof value === 'string' && value !== '' && !isFigure(value)

/** Words for sums and averages. */
const sumWords = String.raw`(?:sub)?totals?|ttl|averages?|avg|sums?|[ymq]td|(?:year|month|quarter) to date`
const isSum = new RegExp(String.raw`total|average|\b(${sumWords})\b`, 'i')
const isSumFirst = new RegExp(String.raw`^(${sumWords})\b|\b(${sumWords})$`, 'i')
/**
 * Whether words beside a date tell of a sum: a few words that begin or end with one such as "total". "No total count today" is a remark on a call.
 */
const isSumAlone = (words: string): boolean => words.split(/\s+/).length < 5 && isSumFirst.test(words)

/** The places of the columns that hold the dates, counted from 0. */
const placesOf = ({ week, month, day, year }: DateColumns) => [week, month, day, year].map(column => column - 1)

/** Tells whether a row adds up other rows. Such sums are among the calls and below them, and may have the date of the last call that they include. */
export const sumsOn = (rows: Rows, { columns, dates }: GridLayout): ((row: number) => boolean) => {
  const places = placesOf(dates)
  return number => {
    const row = rows[number - 1] ?? []
    const [week, ...cells] = places.map(place => row[place])
    const words = row.slice(0, columns[0]!.column - 1).map(writtenIn)
    const [isDated, ending] = [cells.some(isWritten), dayOfSerial(week)]
    const saysSum = isDated || ending ? isSumAlone : (word: string) => isSum.test(word)
    return words.some(word => saysSum(word) || endsMonth(word, isDated ? null : ending))
  }
}

/** Whether a cell says a date with the day first, such as 23/1/2026. */
const isDayFirst = (value: Cell | undefined): boolean =>
  /^(1[3-9]|[23]\d)[-/.](0?\d|1[0-2])[-/.]\d/.test(writtenIn(value))

/** Whether a cell says a date that can't be misread, such as 2026-02-06 or Feb 6, 2026. */
const isSpelled = (value: Cell | undefined): boolean => typeof value === 'string' && /^\d{3}|\p{L}{3}/u.test(value)

/** Whether the words in the columns of the week, the month, the day and the year were meant for a date. */
function isDateLike([week, ...parts]: string[]): boolean {
  const words = [week!, ...parts]
  return (
    (parts.every(Boolean) && parts.some(word => !/^\d+$/.test(word))) ||
    // Somebody mistyped a date, such as 13 45 26. Averages may look like that, but have a figure for the week, too.
    (!week && /^\d\d? \d\d? (20)?\d\d$/.test(parts.join(' '))) ||
    words.some(word => /^\d+[-/.]\d+([-/.]\d+)?$/.test(word)) ||
    // A formula that was saved without its result may stand for a date. Other errors don't count: they may be averages, which are below the calls.
    words.includes(UNANSWERED)
  )
}

/**
 * Whether a row holds counts that somebody has typed. Zeros and stock levels are no sign of that, because a row that waits for its call may have
 * them, too. Nor are headings, which a long sheet repeats.
 */
const countedOn =
  (rows: Rows, { heads, columns }: GridLayout) =>
  (row: number): boolean =>
    columns.some(({ column }) => {
      const [written, ...others] = [row, heads, heads - 1].map(each => cell(rows, each, column))
      return isFigure(rows[row - 1]?.[column - 1]) && !['0', ...others].includes(written!)
    })

/**
 * The calls from top to bottom, also those whose date can't be read. Each has a row of counts, and below it a row of fills, the quantities that were
 * put onto the shelf. All other rows are passed over.
 */
export function callsOn(rows: Rows, layout: GridLayout): GridCall[] {
  /** `heads`: the number of the row with the part numbers. */
  const { heads, columns, dates } = layout
  const datePlaces = placesOf(dates)
  /** Whether a row adds up other rows, and whether it holds counts that somebody has typed. */
  const [addsUp, isCounted] = [sumsOn(rows, layout), countedOn(rows, layout)]
  /**
   * The date and the week ending on each row. `isTyped`: whether anything is written for the date. `inOneCell`: a date in a single cell, whose day
   * and month may be swapped.
   */
  const days = rows.map((row, i) => {
    const [ending, ...cells] = datePlaces.map(place => row[place])
    /** Whether the row can't be a call. */
    const isNone = i < heads || addsUp(i + 1)
    const week = isNone ? null : dayOfSerial(ending)
    const date = isNone ? null : dateIn(cells, week)
    const written = cells.filter(isWritten)
    const isClear = written.length > 1 || isSpelled(written[0])
    return { week, date, isTyped: written.length > 0, inOneCell: isClear ? null : written.length ? date : week }
  })
  // Where people write the day first, a spreadsheet takes 2/1/2026 for February 1, and leaves 23/1/2026 as text. So where there are such texts, and
  // no other date has a day above 12, the others are in doubt.
  const dayOfMonth = (day: string | null) => Number(day?.slice(8))
  const areDaysFirst =
    rows.slice(heads).some(row => datePlaces.some(place => isDayFirst(row[place]))) &&
    !days.some(({ inOneCell }) => dayOfMonth(inOneCell) > 12)
  const mayBeSwapped = (day: string | null) =>
    areDaysFirst && !!day && dayOfMonth(day) <= 12 && dayOfMonth(day) !== Number(day.slice(5, 7))
  const isDated = (row: number) => !!(days[row - 1]?.date ?? days[row - 1]?.week)
  /** The number of the last row that has a date. */
  const lastDated = days.findLastIndex((_, i) => isDated(i + 1)) + 1

  /** Whether a row has figures for parts, or formulas that wait for them. */
  const hasFigures = (row: number) =>
    columns.some(({ column }) => {
      const value = rows[row - 1]?.[column - 1] ?? null
      return value !== null && !isWord(value)
    })
  const isLabelled = (row: number) => (rows[row - 1] ?? []).slice(0, columns[0]!.column - 1).some(writtenIn)
  /** Whether a row is a sum. Below the calls, any row with words or figures to the left of the parts is taken for one. */
  const isSummed = (row: number) => addsUp(row) || (row > lastDated && isLabelled(row))

  const fillsOf = (row: number): number | null => {
    // If a row below the counts has the same date, it still belongs to this call: the date may be on both rows.
    const isSame = (other: number, what: 'date' | 'week') =>
      [null, days[row - 1]![what]].includes(days[other - 1]![what])
    /** Whether a row has the date of another call. */
    const isOther = (other: number) => isDated(other) && !(isSame(other, 'date') && isSame(other, 'week'))
    const next = row + 1
    if (isOther(next)) return null
    // Somebody may have inserted a row or two between the call's counts and its fills, the quantities that were put onto the shelf.
    const lined = [next, next + 1, next + 2].find(each => hasFigures(each) || isOther(each)) ?? next
    const isNoted = rows.slice(row, lined - 1).some(between => between.some(isWord))
    // The row `lined` may hold the counts of another call, one without a date, instead of this call's fills. The row below it then has the fills of
    // that other call.
    const isAlone = !hasFigures(lined + 1) && (isNoted || (hasFigures(lined + 2) && !isDated(lined + 2)))
    return !isOther(lined) && !isSummed(lined) && (isDated(lined + 1) || isAlone) ? lined : next
  }

  const wordsOn = (row: number) => datePlaces.map(place => writtenIn(rows[row - 1]?.[place]))
  /**
   * Whether a row below a sum holds nothing but the results of the runsheet template's formulas: they take the sum for a count, and subtract it from
   * the stock level.
   */
  const isBelowSum = (row: number) =>
    addsUp(row - 1) &&
    columns.every(({ column }) => {
      const [par, sum, fill] = [heads - 1, row - 1, row].map(each => cell(rows, each, column))
      return !fill || Number(fill) === Number(par) - Number(sum)
    })
  /** Whether a row has a call's counts, but no date that can be read. */
  const isUndated = (row: number): boolean => {
    if (!isCounted(row) || addsUp(row) || isBelowSum(row)) return false
    if (row > lastDated && isDateLike(wordsOn(row))) return true
    return !isSummed(row) && (row < lastDated || hasFigures(fillsOf(row) ?? 0))
  }

  const calls: GridCall[] = []
  for (let row = heads + 1; row <= rows.length; row++) {
    const { isTyped, inOneCell, ...read } = days[row - 1]!
    /** Whether the day and the month of the date may be swapped. */
    const isUnsure = mayBeSwapped(inOneCell)
    const date = isUnsure ? null : read.date
    const week = isUnsure && !read.date ? null : read.week
    /** Whether the row is a call whose date can't be read. */
    const isUnread = isUnsure || (!date && (week ? isTyped : isUndated(row)))
    if (date || week || isUnread) {
      const words = isUnread ? wordsOn(row).slice(week ? 1 : 0) : []
      const unread = isUnread ? [...new Set(words)].filter(Boolean).join(' ') || 'no date' : ''
      const fills = fillsOf(row)
      calls.push({ row, fills, date, week, unread })
      row = fills ?? row
    } else if (row > lastDated && (isCounted(row) || isFigure(rows[row - 1]![dates.week - 1]))) {
      // The search ends at the first sum below the last call.
      break
    }
  }
  return calls
}

/** The rows with a date and with counts that were not taken for calls. Most are sums, but one may be a call with a word such as "total" beside it. */
export function passedOver(rows: Rows, layout: GridLayout, calls: GridCall[]): { row: number; words: string }[] {
  const [datePlaces, isCounted] = [placesOf(layout.dates), countedOn(rows, layout)]
  /** The rows that belong to calls. */
  const taken = new Set(calls.flatMap(({ row, fills }) => [row, fills]))
  return rows.flatMap((values, i) => {
    const [week, ...cells] = datePlaces.map(place => values[place])
    const day = dateIn(cells, null) ?? dayOfSerial(week)
    const words = values
      .slice(0, layout.columns[0]!.column - 1)
      .filter(isWord)
      .map(writtenIn)
    return day && !taken.has(i + 1) && isCounted(i + 1) ? { row: i + 1, words: words.join(' ') || day } : []
  })
}
