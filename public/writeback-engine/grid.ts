// Reads the sheet "Runsheet". It has a column for each part, and two rows for each call: one of counts, and below it one of fills, the quantities
// that were put onto the shelf. Parts and calls are found with the same functions as in the import.
import { rowsOf, type Cell } from '../session/index.ts'
import { UNANSWERED } from '../session/workbook/workbook.ts'
import {
  callsOn,
  layoutOf,
  sumsOn,
  usualHeadRow,
  type DateColumns,
  type GridCall,
} from '../workbook-reader/runsheet/grid.ts'
import { parseShelf } from '../workbook-reader/runsheet/shelf.ts'
import { cellAt, valueAt, type WorkBook, type WorkSheet } from './book.ts'
import { freeRows, isWrittenOn, noteCalls, withRightYear, type Call } from './calls.ts'
import { squash } from './columns.ts'

/** A column that has a part. `col`: the column's number. `part`: the part number in its heading. */
export interface Heading {
  col: number
  part: string
}

/** A column that still waits for a part. `col`: the column's number. */
export interface Slot {
  col: number
  /** The row of the "Set Up Sheet" from which the column's heading takes its part number. */
  suRow: number
}

/** Where a card has its part numbers (`heads`, a row) and the dates of its calls (`dates`, columns). */
export interface Places {
  heads: number
  dates: DateColumns
}

/** Where the runsheet template has its part numbers and its dates. */
export const usualPlaces: Places = { heads: usualHeadRow, dates: { week: 2, month: 4, day: 5, year: 6 } }

/** What a card, a store's workbook, has on its sheet "Runsheet", and where. */
export interface Grid extends Places {
  /** Whether nobody can tell where the card has its parts, or where a date would go. */
  isUnclear: boolean
  /** The columns that have a part. */
  headers: Heading[]
  /** The keys of the calls on the card, made from the date and the week (`callKey`). */
  existing: Set<string>
  /** The row of the last call that has a date or a week. */
  lastRow: number
  /** The rows that are free for new calls: of the two that a call takes, the upper one. */
  freeRows: number[]
  /** How many calls have a week. */
  dated: number
  calls: Call[]
  /** The columns that still wait for a part. */
  slots: Slot[]
  /** The row of each call, by its key: several rows where the store was called on twice that day. */
  rowsOf: Map<string, number[]>
}

/** The sheet's values. A formula that was saved without its result counts as an error, and not as a blank. */
const cellsOf = (sheet: WorkSheet): Cell[][] =>
  rowsOf(sheet, () => true).map((row, i) =>
    row.map((value, j) => (value === null && cellAt(sheet, i + 1, j + 1)?.f ? { error: UNANSWERED } : value)),
  )

/** Finds the row in a formula that reads a part number from the "Set Up Sheet". */
const readsSetUp = /set up sheet'?!\$?B\$?(\d+)/i

/** The row of the "Set Up Sheet" that a heading's formula refers to; 0 if it refers to none. */
const setUpRowOf = (sheet: WorkSheet, row: number, column: number) =>
  Number(readsSetUp.exec(cellAt(sheet, row, column)?.f ?? '')?.[1] ?? 0)

export function readGrid(book: WorkBook): Grid | null {
  const sheet = book.Sheets['Runsheet']
  if (!sheet) return null
  /** The parts that the workbook lists for the store's shelf. */
  const shelf = parseShelf(book, squash)
  const parts = new Set((shelf.ok ? shelf.items : []).map(({ part_no }) => squash(part_no)))
  const rows = cellsOf(sheet)
  /** Where the sheet has its parts and its dates; null if it names none of the parts. */
  const layout = layoutOf(rows, (row, column) => {
    const part = squash(String(valueAt(sheet, row, column) ?? ''))
    return parts.has(part) || setUpRowOf(sheet, row, column) ? part : undefined
  })
  const { heads: headRow, dates: dateColumns } = layout ?? usualPlaces
  const headings = readHeadings(sheet, book.Sheets['Set Up Sheet'], { heads: headRow, dates: dateColumns })
  // A row whose week is a formula, and that has nothing else, still waits for its call.
  const isWaiting = ({ row, date, unread }: GridCall) =>
    !date && !unread && !!cellAt(sheet, row, dateColumns.week)?.f && !isWrittenOn(sheet, row, headings)
  const calls = (layout ? callsOn(rows, layout) : []).filter(call => !isWaiting(call)).map(withRightYear)
  const grid: Grid = {
    ...headings,
    heads: headRow,
    dates: dateColumns,
    isUnclear: !layout?.areDatesSure,
    existing: new Set(),
    lastRow: calls.findLast(({ week, date }) => week ?? date)?.row ?? headRow - 1,
    freeRows: [],
    dated: calls.filter(({ week }) => week).length,
    calls: [],
    rowsOf: new Map(),
  }
  if (layout) grid.freeRows = freeRows(calls, sheet, grid, sumsOn(rows, layout))
  noteCalls(calls, sheet, grid)
  return grid
}

/** Most headings read a cell of the Set Up Sheet. Where that is still empty, the column waits for a part. */
function readHeadings(
  sheet: WorkSheet,
  setUp: WorkSheet | undefined,
  { heads, dates }: Places,
): Pick<Grid, 'headers' | 'slots'> {
  const [headers, slots]: [Heading[], Slot[]] = [[], []]
  /** The first column after those for the dates. */
  const first = Math.max(...Object.values(dates)) + 1
  for (let col = first; col <= (sheet['!data']?.[heads - 1]?.length ?? 0); col++) {
    const suRow = setUpRowOf(sheet, heads, col)
    const shownPart = valueAt(sheet, heads, col)
    const setUpPart = suRow ? valueAt(setUp, suRow, 2) : undefined
    // If a program has saved the heading's formula without its result, the part number is taken from the "Set Up Sheet".
    const part = shownPart || (setUpPart ?? shownPart)
    if (part !== undefined) headers.push({ col, part: String(part) })
    if (suRow && !part && setUpPart === undefined && !cellAt(setUp, suRow, 2)?.f) slots.push({ col, suRow })
  }
  return { headers, slots }
}
