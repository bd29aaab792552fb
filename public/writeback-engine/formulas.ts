// Formulas that several cells share. One cell holds the formula: where a figure takes its place, the formula moves to another of these cells, as a
// spreadsheet program would move it.
import { attribute } from './cells.ts'
import { colLet, placeOf, type Place } from './places.ts'

/** The pieces of a formula: texts, quoted sheet names and escaped signs, which are left as they are; and words, some of which name cells. */
const pieces = /"[^"]*"|'[^']*'|&quot;.*?&quot;|&\w+;|[\p{L}\p{N}_.$\\?]+/gsu
/** The last column and the last row that a sheet can have. */
const lastColumn = 16_384
const lastRow = 1_048_576

/** The formula as a spreadsheet program would change it to move it by so many rows and columns; null if that can't be told for sure. */
export function shifted(formula: string, rows: number, columns: number): string | null {
  // A formula can't be moved safely if it names a table or another workbook, or if its quotes are written as character codes.
  let isSure = !!formula && !/[[\]]|&apos;|&#/.test(formula)
  const moved = formula.replace(pieces, (piece, at: number) => {
    const nextSign = formula[at + piece.length]
    /** Whether the piece belongs to a whole column or row, as in `A:A`. */
    const isWhole = /^\$?([A-Z]{1,3}|\d+)$/.test(piece) && (nextSign === ':' || formula[at - 1] === ':')
    /** The cell that the piece names. `toColumn` and `toRow` are a "$" where the column or the row stays when the formula moves. */
    const [, toColumn = '', letters = '', toRow = '', digits = ''] =
      /^(\$?)([A-Z]{1,3})(\$?)([1-9]\d*)$/.exec(piece) ?? []
    // The name of a function or a sheet may look like a cell's, such as `LOG10(`. It stays as it is.
    if (!letters || nextSign === '(' || nextSign === '!') {
      isSure &&= !isWhole
      return piece
    }
    const place = placeOf(letters + digits)
    const column = place.column + (toColumn ? 0 : columns)
    const row = place.row + (toRow ? 0 : rows)
    isSure &&= column >= 1 && column <= lastColumn && row >= 1 && row <= lastRow
    return toColumn + colLet(column) + toRow + row
  })
  return isSure ? moved : null
}

/** A cell that shares its formula with others. */
interface Sharer extends Place {
  reference: string
  /** Where the formula's element begins in the text of the sheet. */
  at: number
  /** The formula's element, and its opening tag. */
  whole: string
  tag: string
  formula: string
}

/** The cells of each shared formula, and the one that holds it: null where several say that they do, because nobody knows which one is right. */
function sharedFormulas(sheet: string): { holder: Sharer | null; sharers: Sharer[] }[] {
  const sharersById = new Map<string | undefined, Sharer[]>()
  /** `cell`: the attributes of the cell. `tag` and `formula`: the opening tag of its formula, and the text. */
  for (const { index, 0: all, 1: cell, 2: tag, 3: formula = '' } of sheet.matchAll(
    /<c(\s[^>]*)>\s*(<f\s[^>]*>)(?:([^<]*)<\/f>)?/g,
  )) {
    if (attribute(tag!, 't') !== 'shared') continue
    const reference = attribute(cell!, 'r') ?? ''
    const at = index + all.indexOf('<f')
    const sharer = { reference, ...placeOf(reference), at, whole: all.slice(at - index), tag: tag!, formula }
    const id = attribute(tag!, 'si')
    const group = sharersById.get(id)
    if (group) group.push(sharer)
    else sharersById.set(id, [sharer])
  }
  return Array.from(sharersById.values(), sharers => {
    const holders = sharers.filter(({ tag }) => attribute(tag, 'ref'))
    return { holder: holders.length === 1 ? holders[0]! : null, sharers }
  })
}

const canMove = (formula: string) => shifted(formula, 0, 0) !== null

/** The smallest area with all these cells, as in "B2:D7". */
function rangeOf(places: Place[]): string {
  const [columns, rows] = [places.map(({ column }) => column), places.map(({ row }) => row)]
  const [from, to] = [Math.min, Math.max].map(end => colLet(end(...columns)) + end(...rows))
  return from === to ? from! : `${from}:${to}`
}

/**
 * Makes a sheet ready for figures in the cells of `written`. If one of them holds a formula that other cells share, the formula moves to the first of
 * these that gets no figure.
 */
export function moveFormulas(sheet: string, written: Set<string>): string {
  /** Changes of the sheet's text: what begins at `at` (`whole`) becomes `next`. */
  const edits: { at: number; whole: string; next: string }[] = []
  for (const { holder, sharers } of sharedFormulas(sheet)) {
    if (!holder || !written.has(holder.reference)) continue
    /** The cells that still need the formula. The first of them gets it. */
    const rest = sharers.filter(({ reference }) => !written.has(reference))
    const [heir] = rest
    if (heir) {
      const formula = shifted(holder.formula, heir.row - holder.row, heir.column - holder.column)
      if (formula === null) continue
      const tag = holder.tag.replace(/(\sref\s*=\s*)(["']).*?\2/, `$1"${rangeOf(rest)}"`)
      edits.push({ ...heir, next: `${tag}${formula}</f>` })
    }
    edits.push({ ...holder, next: '' })
  }
  return edits
    .toSorted((a, b) => b.at - a.at)
    .reduce((text, { at, whole, next }) => text.slice(0, at) + next + text.slice(at + whole.length), sheet)
}

/**
 * Tells which cells can't take a figure: those with a formula that other cells need and that can't move, and those that are filled by a formula for
 * several cells, which would write over the figure.
 */
export function neededFormulas(sheet: string): (reference: string) => boolean {
  const unsharedTags = Array.from(sheet.matchAll(/<f\s[^>]*>/g), ([tag]) => tag).filter(
    tag => attribute(tag, 't') !== 'shared',
  )
  /** The first and the last cell of each area that one formula fills. */
  const ranges = unsharedTags.flatMap(tag => {
    const [from, to = from] = attribute(tag, 'ref')?.split(':') ?? []
    return from ? [[placeOf(from), placeOf(to!)] as const] : []
  })
  /** The cells that hold a shared formula which can't move to another cell, each as an area of its own. */
  const immovable = sharedFormulas(sheet).flatMap(({ holder, sharers }) => {
    if (holder && (sharers.length === 1 || canMove(holder.formula))) return []
    return sharers.filter(({ tag }) => attribute(tag, 'ref')).map(place => [place, place] as const)
  })
  return reference => {
    const { column, row } = placeOf(reference)
    return [...ranges, ...immovable].some(
      ([from, to]) => column >= from.column && column <= to.column && row >= from.row && row <= to.row,
    )
  }
}
