// Runsheet workbooks hold a store's card: its tabs by name, and their cells as text. Everything in this folder turns an open workbook
// into plain records, runs without a page, and is given whatever it must know of the catalogue. It takes single files of `session/` and
// `theme/`, so that a worker need not load what pages are made of.
import type { WorkBook, WorkSheet } from '@e965/xlsx'
import { rowsOf, type Cell } from '../../session/workbook/workbook.ts'

export type { WorkBook, WorkSheet }
export type Rows = Cell[][]

/** One key for every spelling of a product. */
export type KeyOf = (part: string) => string

/** What a reader could not read says why, as the end of a sentence. */
export interface Unread {
  ok: false
  why: string
}

/** How a tab's name is compared. */
export const tabName = (name: string): string => name.trim().toLowerCase()

export function sheetOf(book: WorkBook, name: string): WorkSheet | undefined {
  const found = book.SheetNames.find(one => tabName(one) === name)
  return found === undefined ? undefined : book.Sheets[found]
}

/** None for a tab that is not there. */
export const rowsNamed = (book: WorkBook, name: string): Rows | null => {
  const sheet = sheetOf(book, name)
  return sheet ? rowsOf(sheet) : null
}

/** Some programs write their errors as numbers down there. */
const errors = -2_146_820_000

export const textOf = (value: Cell | undefined): string =>
  value === null || value === undefined || (typeof value === 'number' && value < errors) ? '' : String(value).trim()

/** Counted from 1, as a sheet counts: column 1 is A. */
export const cell = (rows: Rows, row: number, column: number): string => textOf(rows[row - 1]?.[column - 1])

/** The figure that a text begins with, whatever money signs it wears. */
export function figureOf(text: string): number | null {
  const figure = parseFloat(text.replace(/[$,\s]/g, ''))
  return Number.isFinite(figure) ? figure : null
}
