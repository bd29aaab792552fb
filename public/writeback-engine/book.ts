// A workbook as the spreadsheet reader gives it: cells with their values and formulas.
import type { CellObject, WorkBook, WorkSheet } from '@e965/xlsx'

export type { CellObject, WorkBook, WorkSheet }
export type CellValue = CellObject['v'] | null

/**
 * Reads a workbook: the cells of each sheet, row by row, with their formulas, even formulas that were saved without their result. If the workbook
 * can't be read, the error's text says why, to go behind “could not read it”.
 */
export type Reader = (bytes: Uint8Array<ArrayBuffer>) => Promise<WorkBook>

/** The only sheets that are read. A workbook may have dozens of others. */
export const cardSheets = ['Runsheet', 'Set Up Sheet', 'Info Sheet']

/** The cell in a row and a column, both counted from 1 on. */
export const cellAt = (sheet: WorkSheet | undefined, row: number, column: number): CellObject | undefined =>
  sheet?.['!data']?.[row - 1]?.[column - 1]

/** The value of a cell. A blank has none, and neither has an error such as #N/A: its number would pass for a part or a count. */
export const valueAt = (sheet: WorkSheet | undefined, row: number, column: number): CellValue => {
  const cell = cellAt(sheet, row, column)
  return cell?.t === 'e' || cell?.v === '' ? undefined : cell?.v
}

export const isBlank = (cell: CellObject | undefined): boolean =>
  !cell || (!cell.f && (cell.v === undefined || cell.v === ''))

/** Whether somebody has typed the cell's value: the cell is neither blank nor a formula. */
export const isTyped = (cell: CellObject | undefined): boolean => !isBlank(cell) && !cell!.f

/** The number of the last row in use, even if that row is still blank and only prepared for a call. */
export const lastRowOf = (sheet: WorkSheet): number =>
  Math.max(sheet['!data']?.length ?? 0, Number(/\d+$/.exec(sheet['!ref'] ?? '')?.[0] ?? 0))

/** A cell's value as a number, also 0; null if the cell is blank or holds anything else. */
export function figure(value: unknown): number | null {
  const number = value === null || value === undefined || value === '' ? NaN : Number(value)
  return Number.isFinite(number) ? number : null
}
