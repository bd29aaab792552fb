// The sheet "Runsheet": a column for each part, and for each call a row of counts with a row of fills beneath it.
import {
  cellAt,
  figure,
  isBlank,
  isTyped,
  lastRowOf,
  valueAt,
  type CellObject,
  type WorkBook,
  type WorkSheet,
} from './book.ts'
import { isoToSerial, serialToIso } from './places.ts'

export const headingRow = 7
const firstPart = 7
const firstCall = 8
/** Columns of a call's row. */
export const [WEEK, MONTH, DAY, YEAR] = [2, 4, 5, 6] as const

export interface Heading {
  col: number
  part: string
}

export interface Call {
  iso: string
  we: string
  /** As the card shows it. */
  label: string
  /** Its date can't be read: it may be any call of its week. */
  isUnclear?: boolean
}

export interface Slot {
  col: number
  /** The row of the Set Up Sheet that its heading reads. */
  suRow: number
}

export interface Grid {
  headers: Heading[]
  /** The calls on the card, by their keys. */
  existing: Set<string>
  lastRow: number
  free: number[]
  dated: number
  calls: Call[]
  slots: Slot[]
  /** Several where a store was called on twice that day. */
  rowsOf: Map<string, number[]>
}

const keyOf = (week: string, month: number, day: number, year: number) => `${week}|${month}/${day}/${year}`

/** A call is a date and the week that it is booked under. */
export function callKey({ visit_date, week_ending }: { visit_date: string; week_ending: string | null }): string {
  const [year, month, day] = visit_date.split('-').map(Number)
  return keyOf(week_ending || visit_date, month!, day!, year! % 100)
}

const lastDay = isoToSerial('9999-12-31')

/** Whatever else stands there is no date: a phone number, say. */
const isDate = (value: unknown): value is number => typeof value === 'number' && value >= 1 && value <= lastDay

export function readGrid({ Sheets }: WorkBook): Grid | null {
  const sheet = Sheets['Runsheet']
  if (!sheet) return null
  const { headers, slots } = readHeadings(sheet, Sheets['Set Up Sheet'])
  const grid: Grid = {
    headers,
    slots,
    existing: new Set(),
    lastRow: firstCall - 2,
    free: [],
    dated: 0,
    calls: [],
    rowsOf: new Map(),
  }
  const last = lastRowOf(sheet)
  const isOver = (row: number) => row > last || !!cellAt(sheet, row, WEEK)?.f
  for (let row = firstCall; !isOver(row); row += 2) {
    const week = valueAt(sheet, row, WEEK)
    if (!isDate(week)) continue
    grid.lastRow = row
    grid.dated++
    readCall(sheet, row, serialToIso(week), grid)
  }
  for (let row = grid.lastRow + 2; !isOver(row) && row < last; row += 2) {
    if (valueAt(sheet, row, WEEK) === undefined && !isWrittenOn(sheet, row, headers)) grid.free.push(row)
  }
  return grid
}

function readCall(sheet: WorkSheet, row: number, we: string, grid: Grid): void {
  const cells = [MONTH, DAY, YEAR].map(column => cellAt(sheet, row, column))
  // An error, a word, or a formula that some program saved without its answer.
  const isUnread = (cell: CellObject) =>
    cell.t === 'e' || (cell.f ? !cell.v : !isBlank(cell) && figure(cell.v) === null)
  if (cells.some(cell => cell && isUnread(cell)))
    return void grid.calls.push({
      iso: we,
      we,
      label: `row ${row}, whose date can't be read, w/e ${we}`,
      isUnclear: true,
    })
  const [month, day, year] = [MONTH, DAY, YEAR].map(column => valueAt(sheet, row, column))
  if (!month || !day || year === undefined) return
  const [m, d, y] = [Number(month), Number(day), Number(year)]
  const key = keyOf(we, m, d, y)
  grid.existing.add(key)
  grid.rowsOf.set(key, [...(grid.rowsOf.get(key) ?? []), row])
  const two = (part: number) => String(part).padStart(2, '0')
  grid.calls.push({ iso: `${y < 100 ? 2000 + y : y}-${two(m)}-${two(d)}`, we, label: `${m}/${d}/${y} w/e ${we}` })
}

/** Somebody counted there and left the week out: theirs stays. */
const isWrittenOn = (sheet: WorkSheet, row: number, headers: Heading[]): boolean =>
  headers.some(({ col }) =>
    [row, row + 1].some(each => {
      const cell = cellAt(sheet, each, col)
      return isTyped(cell) && figure(cell!.v) !== 0
    }),
  )

const readsSetUp = /set up sheet'?!\$?B\$?(\d+)/i

/** Most headings read a cell of the Set Up Sheet. Where that is still empty, the column waits for a part. */
function readHeadings(sheet: WorkSheet, setUp: WorkSheet | undefined): Pick<Grid, 'headers' | 'slots'> {
  const [headers, slots]: [Heading[], Slot[]] = [[], []]
  for (const [i, heading] of (sheet['!data']?.[headingRow - 1] ?? []).entries()) {
    const col = i + 1
    if (col < firstPart) continue
    const suRow = Number(readsSetUp.exec(heading?.f ?? '')?.[1] ?? 0)
    const shown = valueAt(sheet, headingRow, col)
    const named = suRow ? valueAt(setUp, suRow, 2) : undefined
    // Some programs save formulas without their answers.
    const part = shown || (named ?? shown)
    if (part !== undefined) headers.push({ col, part: String(part) })
    if (suRow && !part && named === undefined && !cellAt(setUp, suRow, 2)?.f) slots.push({ col, suRow })
  }
  return { headers, slots }
}
