// Reads cells of the bank's workbook, and answers their values as the database stores them. Null if a cell doesn't hold what its column is for, for
// instance if a word is in the place of a date.
import { hasLostDigits, rnIsRealDate, textIn, wholeZip, writtenIn, type Cell } from '../../session/index.ts'

/** A cell's text on one line, with single blanks. */
export const tidy = (cell: Cell | undefined): string => textIn(cell).replace(/\s+/g, ' ')

/** A name of a person or store in the form in which names are compared. The bank leaves out points, hyphens, apostrophes and accents as it likes. */
export const plain = (name: string): string =>
  name
    .normalize('NFD')
    .replace(/[\u0300-\u036f'’]/g, '')
    .toLowerCase()
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, ' ')
    .trim()

/** A key by which people's names are compared. It is the same for "DEE O HARA" and "Dee O'Hara". */
export const nameKey = (name: string): string => plain(name).replaceAll(' ', '')

/** A payout account, or what stands in its place: a social security number, or something else. Null for an empty cell. */
type Payout = { account: string } | { refused: 'ssn' | 'other' } | null

/** The payout account in a cell, or why what stands there is none: it may be a social security number, or no account number at all. */
export function payoutOf(cell: Cell | undefined): Payout {
  const digits = writtenIn(cell).replace(/[\s\p{Pd}]/gu, '')
  if (!digits) return null
  if (/^\d{9}$/.test(digits)) return { refused: 'ssn' }
  if (!/^\d{12,19}$/.test(digits) || (typeof cell === 'number' && hasLostDigits(cell))) return { refused: 'other' }
  return { account: digits }
}

const twoDigits = (n: string) => n.padStart(2, '0')

/** The date in a cell; null if there is none. `thisYear` tells the century of a year with two digits: nobody was paid, or born, in years to come. */
export function dateOf(cell: Cell | undefined, thisYear: number): string | null {
  const date = readDate(cell, thisYear)
  const year = Number(date?.slice(0, 4))
  return rnIsRealDate(date) && year >= 1900 && year <= 2100 ? date : null
}

/** The date in a cell, which may be one that the calendar doesn't have. */
function readDate(cell: Cell | undefined, thisYear: number): string | null {
  if (cell instanceof Date) return Number.isNaN(cell.getTime()) ? null : cell.toISOString().slice(0, 10)
  if (typeof cell === 'number') return cell >= 1 && cell <= 80_000 ? ofSerial(Math.floor(cell)) : null
  const text = tidy(cell)
  const [, month, day, typed] = /^(\d{1,2})[/.-](\d{1,2})[/.-](\d{2,4})$/.exec(text) ?? []
  if (!month) return /^\d{4}-\d\d-\d\d/.exec(text)?.[0] ?? null
  const century = Number(typed) > thisYear % 100 ? 1900 : 2000
  return `${typed!.length === 2 ? century + Number(typed) : typed}-${twoDigits(month)}-${twoDigits(day!)}`
}

/**
 * The date behind a spreadsheet's count of days. That count includes a 29th of February 1900, which the calendar never had, so earlier days are
 * counted from another day.
 */
const ofSerial = (serial: number): string =>
  new Date(Date.UTC(1899, 11, serial < 60 ? 31 : 30) + serial * 86_400_000).toISOString().slice(0, 10)

export function zipOf(cell: Cell | undefined): string | null {
  return /^\d{5}(-\d{4}$)?/.exec(wholeZip(tidy(cell)))?.[0] ?? null
}

export function emailOf(cell: Cell | undefined): string | null {
  const text = tidy(cell).toLowerCase()
  return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text) ? text : null
}

export function phoneOf(cell: Cell | undefined): string | null {
  const text = tidy(cell)
  const isSsn = /^\d{3}-\d\d-\d{4}$/.test(text)
  return !isSsn && text.replace(/\D/g, '').length >= 7 ? text : null
}
