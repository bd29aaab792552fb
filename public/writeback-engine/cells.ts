// Rows, cells and columns of a sheet, edited in its text: every character outside of them stays as it was.
import { placeOf } from './places.ts'

const xmlEsc = (text: string) =>
  text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;')

/** The value of an attribute in an element's opening tag. */
export const attribute = (tag: string, name: string): string | undefined =>
  new RegExp(`\\s${name}\\s*=\\s*(["'])(.*?)\\1`).exec(tag)?.[2]

/** Where a row is in the text of its sheet. */
interface RowSpan {
  start: number
  end: number
  /** Whether the row has no cells: `<row … />`. */
  empty: boolean
}

export function rowSpan(sheet: string, row: number): RowSpan | null {
  const opening = new RegExp(`<row\\s(?:[^>]*\\s)?r=["']${row}["'][^>]*>`).exec(sheet)
  if (!opening) return null
  const { index: start, 0: tag } = opening
  if (tag.endsWith('/>')) return { start, end: start + tag.length, empty: true }
  return { start, end: sheet.indexOf('</row>', start) + '</row>'.length, empty: false }
}

/** The rows that a filter hides: nobody would see what is written there. */
export function filteredRows(sheet: string): Set<number> {
  const isFiltered = /<filterColumn[\s>]|<sheetPr\s[^>]*filterMode\s*=\s*["'](1|true)/.test(sheet)
  const rows = isFiltered ? Array.from(sheet.matchAll(/<row\s[^>]*>/g), ([tag]) => tag) : []
  return new Set(
    rows.flatMap(tag => (/^(1|true)$/.test(attribute(tag, 'hidden') ?? '') ? Number(attribute(tag, 'r')) : [])),
  )
}

/** A cell, and where it is in the text of its row. */
interface Cell {
  start: number
  end: number
  reference: string
  /** The cell's style attribute, ready for a new cell: ` s="3"`. Empty if the cell has none. */
  style: string
  content: string
}

/** The cells in the text of a row. */
function cellsOf(row: string): Cell[] {
  return Array.from(
    row.matchAll(/<c(\s[^>]*?)?(?:\/>|>(.*?)<\/c>)/gs),
    ({ index, 0: whole, 1: tag = '', 2: content }) => {
      const reference = attribute(tag, 'r')
      // Some programs don't write where a cell is, because the order of the cells tells it. Such a row isn't edited: a new cell could get the place
      // of an old one.
      if (!reference) throw new Error('its cells do not say where they stand')
      const style = /^\d+$/.exec(attribute(tag, 's') ?? '')?.[0]
      return {
        start: index,
        end: index + whole.length,
        reference,
        style: style ? ` s="${style}"` : '',
        content: content ?? '',
      }
    },
  )
}

/** Puts a cell into a row: in the place of the old one, or else where its column comes, because cells have to be in the order of their columns. */
function putCell(row: string, reference: string, make: (old?: Cell) => string): string {
  const cells = cellsOf(row)
  const old = cells.find(cell => cell.reference === reference)
  const next = cells.find(cell => placeOf(cell.reference).column > placeOf(reference).column)
  const start = old?.start ?? next?.start ?? row.lastIndexOf('</row>')
  return row.slice(0, start) + make(old) + row.slice(old?.end ?? start)
}

/** Whether this cell holds a formula that other cells share. */
const isMaster = ({ content }: Cell) => /<f\s[^>]*\bref\s*=/.test(content)

/** Writes a number into a cell. `kept`: nothing was written, because the cell holds a formula that other cells share. */
export function setNumber(row: string, reference: string, value: number): { row: string; kept: boolean } {
  const old = cellsOf(row).find(cell => cell.reference === reference)
  if (old && isMaster(old)) return { row, kept: true }
  return {
    row: putCell(row, reference, () => `<c r="${reference}"${old?.style ?? ''}><v>${value}</v></c>`),
    kept: false,
  }
}

/** Whether a spreadsheet would take this text for a number, and keep all its digits. */
const isNumber = (text: string) => /^[1-9]\d{0,14}$/.test(text)

/** Writes a part number into a cell: as a number where nothing of it is lost, or else as text. */
export const setPart = (row: string, reference: string, part: string): string =>
  isNumber(part)
    ? setNumber(row, reference, Number(part)).row
    : putCell(
        row,
        reference,
        old => `<c r="${reference}"${old?.style ?? ''} t="inlineStr"><is><t>${xmlEsc(part)}</t></is></c>`,
      )

/** Writes the new result of a formula, for programs that show a workbook without calculating it. */
export function setCached(row: string, reference: string, text: string): string {
  if (!cellsOf(row).some(cell => cell.reference === reference)) return row
  return putCell(row, reference, old => {
    const formula = /<f(?:\s[^>]*?)?(?:\/>|>.*?<\/f>)/s.exec(old!.content)?.[0] ?? ''
    return `<c r="${reference}"${old!.style}${isNumber(text) ? '' : ' t="str"'}>${formula}<v>${xmlEsc(text)}</v></c>`
  })
}

/** Shows a hidden column again. One `<col>` element may hide several columns: the others stay hidden. */
export const unhideCol = (sheet: string, column: number): string =>
  sheet.replace(/<col\s[^>]*\/>/g, element => {
    const [firstColumn, lastColumn] = [Number(attribute(element, 'min')), Number(attribute(element, 'max'))]
    const hidden = attribute(element, 'hidden')
    if (!(firstColumn <= column && column <= lastColumn) || (hidden !== '1' && hidden !== 'true')) return element
    const withRange = (from: number, to: number) =>
      from > to
        ? ''
        : element.replace(/(\smin\s*=\s*)(["']).*?\2/, `$1"${from}"`).replace(/(\smax\s*=\s*)(["']).*?\2/, `$1"${to}"`)
    return (
      withRange(firstColumn, column - 1) +
      withRange(column, column).replace(/\shidden\s*=\s*(["']).*?\1/, '') +
      withRange(column + 1, lastColumn)
    )
  })
