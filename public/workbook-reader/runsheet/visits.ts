// A store's past calls, off the grid of the "Runsheet" tab.
import type { VisitDateVerdict } from '../../session/dates/visit-date.ts'
import { usDate } from '../../session/figures.ts'
import { counted as many } from '../../theme/words.ts'
import { isBroken, writtenIn } from '../../session/workbook/figure.ts'
import { UNANSWERED } from '../../session/workbook/workbook.ts'
import { cell, figuresOn, rowsNamed, type KeyOf, type Rows, type Unread, type WorkBook } from './cells.ts'
import type { CardLine } from './shelf.ts'

interface CardVisitLine {
  part_no: string
  par_at_visit: number | null
  counted: number | null
  ordered: number | null
  suggested: number | null
  sort: number
}

export interface CardVisit {
  visit_date: string
  week_ending: string | null
  lines: CardVisitLine[]
  /** How many pieces were filled. */
  items: number
}

export interface Visits {
  ok: true
  visits: CardVisit[]
  /** How many parts the grid has columns for. */
  columns: number
  /** Rows left out because nobody can tell their date, and rows whose mistyped year was put right. */
  odd: string[]
  fixed: string[]
  /** Counts and fills that can't be read, by row. */
  unread: string[]
}

/** Null when a call's date and week ending are believable: `rnVisitDateCheck`. */
type DateCheck = (date: string | null, weekEnding: string | null) => VisitDateVerdict | null

/** Sheets count days from here. */
const dayZero = Date.UTC(1899, 11, 30)

/** A date as a sheet stores it. What lies far from any call is some other figure. */
const serialToISO = (value: unknown): string | null =>
  typeof value === 'number' && value >= 20_000 && value <= 60_000
    ? new Date(dayZero + Math.round(value) * 86_400_000).toISOString().slice(0, 10)
    : null

/** A date in three cells. Whether the calendar has it is another question. */
function mdyToISO(...texts: string[]): string | null {
  const [month = NaN, day = NaN, year = NaN] = texts.map(text => parseInt(text, 10))
  if (!(month >= 1 && month <= 12 && day >= 1 && day <= 31) || Number.isNaN(year)) return null
  const two = (figure: number) => String(figure).padStart(2, '0')
  return `${year < 100 ? 2000 + year : year}-${two(month)}-${two(day)}`
}

interface Column {
  column: number
  part_no: string
}

type FigureAt = ReturnType<typeof figuresOn>

/** The row of part numbers and what stands under it: usually row 7, with the stock levels over it. */
function headingsOf(rows: Rows, partOf: (text: string) => string | undefined): { heads: number; columns: Column[] } {
  const columnsIn = (row: number, from = 7): Column[] =>
    (rows[row - 1] ?? []).slice(from - 1, 200).flatMap((_, i) => {
      const part_no = partOf(cell(rows, row, from + i))
      return part_no === undefined ? [] : { column: from + i, part_no }
    })
  let [heads, columns] = [7, columnsIn(7)]
  for (let row = 1; row <= 12; row++) {
    const found = columnsIn(row)
    if (found.length > columns.length) [heads, columns] = [row, found]
  }
  // The tabs of a chain begin one column earlier.
  return { heads, columns: partOf(cell(rows, heads, 6)) === undefined ? columns : columnsIn(heads, 6) }
}

/** The first of the three columns that hold the month, the day and the year. */
function dateColumn(rows: Rows, heads: number, [first]: Column[]): number {
  // What is counted there would often pass for a year.
  if (first?.column === 6) return 3
  const dated = [3, 4].map(from => {
    let count = 0
    for (let row = heads + 1; row <= Math.min(heads + 39, rows.length); row += 2) if (dateAt(rows, row, from)) count++
    return count
  })
  return dated[0]! > dated[1]! ? 3 : 4
}

const dateAt = (rows: Rows, row: number, from: number) =>
  mdyToISO(...[from, from + 1, from + 2].map(column => cell(rows, row, column)))

/** What was counted in one more place. */
export function addCounts(line: CardVisitLine, { counted, ordered }: Pick<CardVisitLine, 'counted' | 'ordered'>): void {
  if (counted !== null) line.counted = (line.counted ?? 0) + counted
  if (ordered !== null) line.ordered = (line.ordered ?? 0) + ordered
  if (line.par_at_visit !== null && line.counted !== null) line.suggested = line.par_at_visit - line.counted
}

/** A call takes two rows: what was counted, and under it what was filled. */
function linesOf(row: number, columns: (Column & { par: number | null })[], figure: FigureAt): CardVisitLine[] {
  const lines = new Map<string, CardVisitLine>()
  for (const { column, part_no, par } of columns) {
    const [counted, ordered] = [figure(row, column), figure(row + 1, column)]
    if (counted === null && ordered === null) continue
    const line = lines.get(part_no) ?? {
      part_no,
      par_at_visit: par,
      counted: null,
      ordered: null,
      suggested: null,
      sort: lines.size,
    }
    // A part may have two columns.
    addCounts(line, { counted, ordered })
    lines.set(part_no, line)
  }
  return [...lines.values()]
}

/** What stands where a row has its date, when that can't be read as one and was meant for one. */
function dateWords(rows: Rows, row: number, from: number): string {
  const cells = [2, from, from + 1, from + 2].map(column => rows[row - 1]?.[column - 1])
  const words = cells.map(writtenIn)
  const isInWords = words.slice(1).every(Boolean) && cells.slice(1).some(value => typeof value === 'string')
  const isInOne = words.some(text => /^\d+[-/.]\d+([-/.]\d+)?$/.test(text))
  // Below the calls stand averages, which may be errors.
  const isUnanswered = words.includes(UNANSWERED)
  return isInWords || isInOne || isUnanswered ? [...new Set(words)].filter(Boolean).join(' ') : ''
}

/** `shelf`: the lines of the same workbook, or none when they could not be read. */
export function parseVisits(
  book: WorkBook,
  shelf: CardLine[],
  keyOf: KeyOf,
  check: DateCheck,
): Visits | (Unread & { odd?: string[] }) {
  // Dates stand before the parts.
  const rows = rowsNamed(book, 'runsheet', column => column > 5)
  if (!rows) return { ok: false, why: 'no Runsheet sheet' }
  const parts = new Map(shelf.map(({ part_no }) => [keyOf(part_no), part_no]))
  const { heads, columns: found } = headingsOf(rows, text => (text ? parts.get(keyOf(text)) : undefined))
  // What is counted under a heading that can't be read belongs to no part.
  const lost = (rows[heads - 1] ?? []).slice(5, 200).filter(isBroken)
  const unread = lost.map(heading => `Runsheet row ${heads}: ${writtenIn(heading)}`)
  if (!found.length) return { ok: false, why: 'none of this account’s products appear across the grid', unread }

  const figure = figuresOn(rows, 'Runsheet', unread)
  const columns = found.map(each => ({ ...each, par: heads === 7 ? figure(6, each.column) : null }))
  const from = dateColumn(rows, heads, columns)
  const read: Visits = { ok: true, visits: [], columns: columns.length, odd: [], fixed: [], unread }
  for (let row = heads + 1; row <= rows.length; row += 2) {
    const week = serialToISO(rows[row - 1]?.[1])
    const date = dateAt(rows, row, from) ?? week
    if (!date) {
      const words = dateWords(rows, row, from)
      const isCounted = columns.some(({ column }) => typeof rows[row - 1]?.[column - 1] === 'number')
      if (words && isCounted) read.odd.push(`row ${row} (${words})`)
      continue
    }
    const verdict = check(date, week)
    if (verdict && !verdict.date) {
      read.odd.push(`row ${row} (${usDate(date)}${week ? ` under week ending ${usDate(week)}` : ''})`)
      continue
    }
    const visit_date = verdict?.date ?? date
    const week_ending = verdict ? verdict.week_ending : week
    if (verdict)
      read.fixed.push(
        visit_date === date
          ? `row ${row}: week ending ${usDate(week)} read as ${usDate(week_ending)}, from its date`
          : `row ${row}: ${usDate(date)} read as ${usDate(visit_date)}, from its week ending`,
      )
    const lines = linesOf(row, columns, figure)
    if (!lines.length) continue
    const items = lines.reduce((sum, { ordered }) => sum + Math.max(0, ordered ?? 0), 0)
    read.visits.push({ visit_date, week_ending, lines, items })
  }
  if (read.visits.length) return read
  const { odd } = read
  const why = `the grid has no completed visits${
    odd.length ? ` (${many(odd.length, 'row')} with an impossible date: ${odd.join(', ')})` : ''
  }`
  return { ok: false, why, odd, unread }
}
