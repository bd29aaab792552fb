// Reads numbers in files. A cell has a number, or is blank, or has something that can't be read. If an unreadable cell were taken for a blank one, an
// import would end a part's price, for instance.
import { counted } from '../../theme/words.ts'
import { UNANSWERED, type Cell } from './workbook.ts'

/**
 * Whether a cell has something that can't be read as a value: an error, a formula that was saved without its result, or a date, which the spreadsheet
 * may have made of a part number.
 */
export const isBroken = (cell: Cell | undefined): cell is Exclude<Cell, string | number | boolean | null> =>
  typeof cell === 'object' && cell !== null

/** A cell's content as text; empty for a blank cell, and for one that can't be read. */
export const textIn = (cell: Cell | undefined): string => (isBroken(cell) ? '' : String(cell ?? '').trim())

const dayFormat = new Intl.DateTimeFormat('en-US', { day: 'numeric', month: 'short', year: 'numeric', timeZone: 'UTC' })

/** A cell's content for a message, so that people recognize the cell. */
export function writtenIn(cell: Cell | undefined): string {
  if (!isBroken(cell)) return textIn(cell)
  if (!(cell instanceof Date)) return cell.error
  return Number.isNaN(cell.getTime()) ? 'a date' : dayFormat.format(cell)
}

const isPlainNumber = (text: string) => /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i.test(text)

/** The number in a cell; null for a blank one. What can't be read is passed to `unread`, whose answer is returned. */
export function figureIn<Other>(cell: Cell | undefined, unread: (written: string) => Other): number | null | Other {
  const written = writtenIn(cell)
  if (!written) return null
  return typeof cell !== 'boolean' && !isBroken(cell) && isPlainNumber(written) ? Number(written) : unread(written)
}

/** What the figures of a column count. */
export type Unit = 'money' | 'wage' | 'hours' | 'pieces' | 'gallons' | 'quarts' | 'share'

const [gallonWords, quartWords] = [/^gal(lon)?s?$/, /^(qt|quart)s?$/]

/** The units that may follow a figure, and how much each is in the unit of the column. */
const unitWords: Record<Unit, [word: RegExp, worth: number][]> = {
  money: [[/^(usd|dollars?|ea|each)$/, 1]],
  wage: [[/^(usd|dollars?)?((\/|per|an)(h|hr|hour))?$/, 1]],
  hours: [
    [/^(h|hr|hour)s?$/, 1],
    [/^min(ute)?s?$/, 1 / 60],
  ],
  pieces: [[/^(ea|each|(pc|piece|unit|bottle|can)s?)$/, 1]],
  gallons: [
    [gallonWords, 1],
    [quartWords, 1 / 4],
  ],
  quarts: [
    [quartWords, 1],
    [gallonWords, 4],
  ],
  share: [[/^%$/, 1 / 100]],
}

/**
 * A cell's figure without what people write around it by hand: a dollar sign, a unit, commas and blanks. The unit counts: 30 minutes aren't 30 hours,
 * and a case isn't a piece. 3,75 means 3.75 to half the world, and 1,234 may be either. A figure with two meanings, or with a unit that its column
 * can't have, stays as it is, and can't be read.
 */
export function withoutUnit(cell: Cell | undefined, unit: Unit): Cell | undefined {
  const [, sign, dollarSign, figure, word = ''] =
    /^([+-]?)(\$?)\s*(-?[\d.,\s]*\d)\.?\s*([%/\p{L}][\p{L}\s./]*)?$/u.exec(
      typeof cell === 'string' ? cell.trim() : '',
    ) ?? []
  const unitWord = word.toLowerCase().replace(/[\s.]/g, '')
  /** How much the written unit is in the unit of the column; undefined if the column can't have it. */
  const worth = word ? unitWords[unit].find(([one]) => one.test(unitWord))?.[1] : 1
  if (!figure || !worth || (dollarSign && unit !== 'money' && unit !== 'wage')) return cell
  /** The figure if its commas or blanks separate thousands, otherwise false. */
  const inThousands = /^-?[1-9]\d{0,2}([,\s]\d{3})+(\.\d+)?$/.test(figure) && figure.replace(/[,\s]/g, '')
  /** The figure if a comma is its decimal point, otherwise false. */
  const withComma =
    /^-?(\d*|[1-9]\d{0,2}([.\s]\d{3})+)(,\d+)?$/.test(figure) && figure.replace(/[.\s]/g, '').replace(',', '.')
  // After a dollar sign, 1,234 can only mean thousands: nobody writes dollars with three decimals.
  const isClear = !inThousands || !withComma || inThousands === withComma || dollarSign
  const meant = isPlainNumber(figure) ? figure : isClear && (inThousands || withComma)
  const value = meant ? Number(sign + meant) : NaN
  return Number.isNaN(value) ? cell : Number((value * worth).toPrecision(12))
}

/** "12 cells can't be read, row 14: 12,50; row 15: #N/A" */
export function unreadWords(cells: string[]): string {
  const told = [...new Set(cells)]
  const more = told.length > 8 ? ' and more' : ''
  const hint = cells.some(cell => cell.endsWith(UNANSWERED))
    ? ' (open the workbook in Excel and save it: that fills them in)'
    : ''
  return `${counted(cells.length, 'cell')} can't be read, ${told.slice(0, 8).join('; ')}${more}${hint}`
}
