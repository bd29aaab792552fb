// Makes workbooks for the tests, as people would hand them over.
import { utils, write, type CellObject } from '@e965/xlsx'

export type Cells = (string | number | null | CellObject)[][]

export function workbook(tabs: Record<string, Cells>): Buffer {
  const book = utils.book_new()
  for (const [name, rows] of Object.entries(tabs)) utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name)
  return Buffer.from(write(book, { type: 'buffer', bookType: 'xlsx', compression: true }) as Uint8Array)
}

/** The formulas of a sheet after `rows` more rows and `columns` more columns before that place; those that read other sheets stay. */
const moved = (cells: Cells, place: { row: number; column: number }, rows: number, columns: number): Cells =>
  cells.map(row =>
    row.map(cell => {
      if (typeof cell !== 'object' || !cell?.f) return cell
      const f = cell.f.replace(
        /('[^']+'!\S+)|(\$?)([A-Z]+)(\$?)(\d+)/g,
        (all, other, toColumn, letters, toRow, digits) => {
          const [column, at] = [utils.decode_col(letters ?? 'A') + 1, Number(digits)]
          const letter = utils.encode_col(column - 1 + (column >= place.column ? columns : 0))
          return other ? all : `${toColumn}${letter}${toRow}${at + (at >= place.row ? rows : 0)}`
        },
      )
      return { ...cell, f }
    }),
  )

/** As somebody inserts rows into a sheet: what stood in row `at` stands below them. */
export const withRows = (cells: Cells, at: number, ...more: Cells): Cells =>
  moved(cells, { row: at, column: Infinity }, more.length, 0).toSpliced(at - 1, 0, ...more)

export const withColumn = (cells: Cells, at: number): Cells =>
  moved(cells, { row: Infinity, column: at }, 0, 1).map(row => (row.length < at ? row : row.toSpliced(at - 1, 0, null)))

/** What a tab of the master price workbook is headed with. */
export const masterHeadings = [
  'Proper Part Number',
  'Part #',
  null,
  'Contains',
  'Category',
  'Case Qty',
  'Advisor',
  'Tech',
  'Current',
  'Effective',
  'Source',
]
