// Checks that a workbook holds all that was written into it. If anything is missing, nobody gets that workbook.
import { cellAt, type WorkBook } from './book.ts'
import { upc } from './columns.ts'
import type { Decision } from './decide.ts'
import { callKey } from './calls.ts'
import { readGrid } from './grid.ts'
import { colLet } from './places.ts'
import type { PlannedRow } from './plan.ts'

/** Checks whether the workbook holds all that was written into it (`ok`). `lines`: what the report says of that. */
export function readBack(
  book: WorkBook,
  { adds, fills, added }: Pick<Decision, 'adds' | 'fills' | 'added'>,
  keptFormulas: string[],
): { lines: string[]; ok: boolean } {
  const grid = readGrid(book)
  const holds = (row: number, col: number, value: number | null) =>
    value === null ||
    keptFormulas.includes(`${colLet(col)}${row}`) ||
    cellAt(book.Sheets['Runsheet'], row, col)?.v === value
  const isThere = (row: number) => (cell: PlannedRow['cells'][number]) =>
    holds(row, cell.col, cell.counted) && holds(row + 1, cell.col, cell.ordered)

  /** The added calls that are on the card with all their figures. */
  const rows = adds.filter(({ v, row, cells }) => grid?.existing.has(callKey(v)) && cells.every(isThere(row)))
  const foundColumns = added.filter(({ col, name }) =>
    grid?.headers.some(heading => heading.col === col && upc(heading.part) === upc(name)),
  )
  /** For each part that was added to a call which the card had already: whether its figures are there. */
  const filled = fills.flatMap(({ row, cells }) => cells.map(isThere(row)))
  const foundCount = filled.filter(Boolean).length

  const lines = keptFormulas.length
    ? [`fill cells left as the card's own formula (shared-formula masters): ${keptFormulas.join(', ')}`]
    : []
  for (const [there, of, what] of [
    [rows.length, adds.length, 'rows'],
    [foundColumns.length, added.length, 'new part columns'],
    [foundCount, filled.length, 'filled-in parts'],
  ] as const) {
    if (there < of)
      return { lines: [...lines, `STOP -- only ${there} of ${of} ${what} read back; nothing was written`], ok: false }
  }
  if (adds.length) lines.push(`${rows.length} of ${adds.length} rows read back with their dates`)
  if (filled.length) lines.push(`${foundCount} of ${filled.length} filled-in parts read back`)
  return { lines, ok: true }
}
