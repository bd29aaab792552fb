// Runsheet workbooks hold a store's card: its tabs by name, and their cells as text. Everything in this folder turns an open workbook
// into plain records, runs without a page, and is given whatever it must know of the catalogue. It takes single files of `session/` and
// `theme/`, so that a worker need not load what pages are made of.
import type { WorkBook, WorkSheet } from '@e965/xlsx'
import { figureIn, isBroken, textIn, undressed, writtenIn, type Unit } from '../../session/workbook/figure.ts'
import { rowsOf, type Cell } from '../../session/workbook/workbook.ts'

export type { WorkBook, WorkSheet }
export type Rows = Cell[][]

/** One key for every spelling of a product. */
export type KeyOf = (part: string) => string

/** What a reader could not read says why, as the end of a sentence. */
export interface Unread {
  ok: false
  why: string
  /** Cells that it would have needed, by tab and row. */
  unread?: string[]
}

/** How a tab's name is compared. */
export const tabName = (name: string): string => name.trim().toLowerCase()

export function sheetOf(book: WorkBook, name: string): WorkSheet | undefined {
  const found = book.SheetNames.find(one => tabName(one) === name)
  return found === undefined ? undefined : book.Sheets[found]
}

/** None for a tab that is not there. */
export const rowsNamed = (book: WorkBook, name: string, isDateless?: (column: number) => boolean): Rows | null => {
  const sheet = sheetOf(book, name)
  return sheet ? rowsOf(sheet, isDateless) : null
}

const isPartHeading = (text = ''): boolean => /part\s*numbers?/i.test(text)

/**
 * The "Set Up Sheet" as its template has it: people insert columns before the part numbers, and before their stock levels. Above the headings nothing
 * stands there: where anything does it is the template's own column, whatever that is called by now.
 */
export function setUpOf(book: WorkBook): Rows | null {
  const rows = rowsNamed(book, 'set up sheet', () => true)
  const texts = (rows ?? []).slice(0, 14).map(row => row.slice(0, 7).map(textIn))
  const below = texts.slice(7)
  const heads = below.find(row => isPartHeading(row[1])) ?? below.find(row => row.some(isPartHeading)) ?? []
  const above = texts.slice(0, texts.indexOf(heads))
  const part = heads.findIndex(isPartHeading)
  const level = heads.findIndex((text, i) => i > part && /inventory|\blevel|^par$/i.test(text))
  const empty = [...heads.keys()].filter(i => !above.some(row => row[i]))
  const before = empty.filter(i => i < part)
  const inserted = [
    ...(before.length < part - 1 ? [] : before.slice(before.length - part + 1)),
    ...empty.filter(i => i > part && i < level),
  ]
  return rows && rows.map(row => row.filter((_, i) => !inserted.includes(i)))
}

/** Counted from 1, as a sheet counts: column 1 is A. */
export const cell = (rows: Rows, row: number, column: number): string => textIn(rows[row - 1]?.[column - 1])

/** Reads the figures of a tab. One that can't be read, or be that low, counts as a blank, which changes nothing on file, and is noted. */
export const figuresOn =
  (rows: Rows, tab: string, unread: string[]) =>
  (row: number, column: number, unit: Unit = 'pieces', lowest = unit === 'money' ? 0 : -Infinity): number | null => {
    const note = (written: string) => {
      unread.push(`${tab} row ${row}: ${written}`)
      return null
    }
    const figure = figureIn(undressed(rows[row - 1]?.[column - 1], unit), note)
    return figure !== null && figure < lowest ? note(`${figure}`) : figure
  }

/** Reads what names something. A date and a number without all its digits name nothing, and are noted. */
export const namesOn =
  (rows: Rows, tab: string, unread: string[]) =>
  (row: number, column: number): string => {
    const value = rows[row - 1]?.[column - 1]
    if (isBroken(value)) unread.push(`${tab} row ${row}: ${writtenIn(value)}`)
    return textIn(value)
  }

/** What stands on any of a workbook's tabs and can't be read. */
export const unreadIn = (...readings: { unread?: string[] }[]): string[] =>
  readings.flatMap(({ unread = [] }) => unread)
