// Finds the tabs of a runsheet workbook, in which a store was kept before, and reads their cells as text. Everything in this folder turns an open
// workbook into plain records, runs without a page, and is given whatever it must know of the catalogue. It takes single files of `session/` and
// `theme/`, so that a worker need not load what pages are made of.
import type { WorkBook, WorkSheet } from '@e965/xlsx'
import { figureIn, isBroken, textIn, withoutUnit, writtenIn, type Unit } from '../../session/workbook/figure.ts'
import { rowsOf, type Cell } from '../../session/workbook/workbook.ts'

export type { WorkBook, WorkSheet }
export type Rows = Cell[][]

/** Answers a key for a part number. All spellings of a product have the same key. */
export type KeyOf = (part: string) => string

/** What a reader answers if there is nothing that it can read. `why`: the reason, to go behind other words, such as “no Set Up Sheet”. */
export interface Unread {
  ok: false
  why: string
  /** Cells that the reader needed and could not read, by tab and row. */
  unread?: string[]
}

/** A tab's name in the form in which names are compared: capitals don't matter, nor do blanks around it. */
export const tabName = (name: string): string => name.trim().toLowerCase()

export function sheetOf(book: WorkBook, name: string): WorkSheet | undefined {
  const found = book.SheetNames.find(one => tabName(one) === name)
  return found === undefined ? undefined : book.Sheets[found]
}

/** The rows of a tab; null if the workbook has no such tab. */
export const rowsNamed = (book: WorkBook, name: string, isDateless?: (column: number) => boolean): Rows | null => {
  const sheet = sheetOf(book, name)
  return sheet ? rowsOf(sheet, isDateless) : null
}

/** The text of a cell. Rows and columns are counted from 1, as in a spreadsheet: column 1 is A. */
export const cell = (rows: Rows, row: number, column: number): string => textIn(rows[row - 1]?.[column - 1])

const partHeading = /part\s*numbers?/i

/** The headings over the list of parts, and the columns that they have on the template of the "Set Up Sheet". */
const templateColumns: [RegExp, column: number][] = [
  [partHeading, 2],
  [/inventory|\blevel|^par$/i, 3],
  [/^(name of )?services?( name)?$/i, 8],
]

/**
 * The "Set Up Sheet" without the columns that people have inserted, and the number of the row with its headings. An inserted column has nothing above
 * its heading. A column with something there is the template's own, even if its heading was changed.
 */
export function setUpOf(book: WorkBook): { rows: Rows; heads: number } | null {
  const foundRows = rowsNamed(book, 'set up sheet', () => true)
  if (!foundRows) return null
  const texts = foundRows.slice(0, 14).map(row => row.slice(0, 12).map(textIn))
  const below = texts.slice(7)
  const isHeads = (row: string[]) => row.slice(0, 7).some(text => partHeading.test(text))
  const headings = below.find(([, text = '']) => partHeading.test(text)) ?? below.find(isHeads) ?? []
  /** The number of the row with the headings; 0 if none was found. */
  const heads = texts.indexOf(headings) + 1
  /** The places of the columns that have nothing above their heading. */
  const empty = [...headings.keys()].filter(i => !texts.slice(0, heads - 1).some(row => row[i]))
  /** The places of the columns that people have inserted, counted from 0. */
  const inserted: number[] = []
  let searchFrom = 0
  for (const [heading, column] of templateColumns) {
    const at = headings.findIndex((text, i) => i >= searchFrom && heading.test(text))
    /** How many columns were inserted between the heading before and this one. */
    const more = at + 1 - column - inserted.length
    const between = empty.filter(i => i >= searchFrom && i < at)
    if (more > 0 && between.length >= more) inserted.push(...between.slice(0, more))
    searchFrom = Math.max(searchFrom, at + 1)
  }
  const rows = foundRows.map(row => row.filter((_, i) => !inserted.includes(i)))
  return { rows, heads: partHeading.test(cell(rows, heads, 2)) ? heads : 11 }
}

/** Reads the figures of a tab. One that can't be read, or is below `lowest`, is noted and counts as a blank, which changes nothing on file. */
export const figuresOn =
  (rows: Rows, tab: string, unread: string[]) =>
  (row: number, column: number, unit: Unit = 'pieces', lowest = unit === 'money' ? 0 : -Infinity): number | null => {
    const note = (written: string) => {
      unread.push(`${tab} row ${row}: ${written}`)
      return null
    }
    const figure = figureIn(withoutUnit(rows[row - 1]?.[column - 1], unit), note)
    return figure !== null && figure < lowest ? note(`${figure}`) : figure
  }

/**
 * Reads cells that name something, such as a part or a person. If the spreadsheet has turned the name into a date, or has cut off digits, the cell is
 * noted in `unread` and counts as a blank.
 */
export const namesOn =
  (rows: Rows, tab: string, unread: string[]) =>
  (row: number, column: number): string => {
    const value = rows[row - 1]?.[column - 1]
    if (isBroken(value)) unread.push(`${tab} row ${row}: ${writtenIn(value)}`)
    return textIn(value)
  }

/** The cells that could not be read, of all tabs together. */
export const unreadIn = (...readings: { unread?: string[] }[]): string[] =>
  readings.flatMap(({ unread = [] }) => unread)
