// Workbooks as people hand them over.
import { utils, write, type CellObject } from '@e965/xlsx'

export type Cells = (string | number | null | CellObject)[][]

export function workbook(tabs: Record<string, Cells>): Buffer {
  const book = utils.book_new()
  for (const [name, rows] of Object.entries(tabs)) utils.book_append_sheet(book, utils.aoa_to_sheet(rows), name)
  return Buffer.from(write(book, { type: 'buffer', bookType: 'xlsx', compression: true }) as Uint8Array)
}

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
