// Reads the workbooks that people choose on a page: whether a file is one, and its tabs as rows of cells. Also writes new workbooks, as downloads.
import type { CellObject, ParsingOptions, WorkBook, WorkSheet } from '@e965/xlsx'
import { unpack } from './archive.ts'
import { download } from './download.ts'

/** `error`: the cell holds something, and nobody can tell what. */
export type Cell = string | number | boolean | Date | { error: string } | null

const workbookNames = /\.(xlsx|xlsm|xls)$/i

/**
 * Says why a file can't be a workbook, going by its name; empty if it can be one. The pickers show every file, because devices disagree about which
 * ones are workbooks.
 */
export function rnNotASheet(file: { name?: string } | null | undefined, okExt = workbookNames): string {
  const name = file?.name || 'That file'
  if (okExt.test(name)) return ''
  if (/\.numbers$/i.test(name))
    return `${name} is a Numbers file. In Numbers choose File › Export To › Excel, then pick the .xlsx it makes.`
  if (/\.csv$/i.test(name))
    return `${name} is a CSV, not the Excel workbook. Pick the original workbook. No original? In Excel, open the CSV with Data › From Text/CSV, every column as text, and save it as .xlsx. Otherwise numbers lose the zeros they begin with.`
  return `${name} is not an Excel workbook (.xlsx). Pick the Excel file.`
}

/** The spreadsheet library, fetched when a page first needs it. */
export const loadXlsx = () =>
  import('@e965/xlsx').catch(() => {
    throw new Error('could not load the spreadsheet library')
  })

type Library = Awaited<ReturnType<typeof loadXlsx>>

/** How many bytes a workbook may have. */
const largestFile = 60e6

/** Reads the workbook in a file. Throws if any of it can't be read. The error's message says why, as the end of a sentence. */
export async function openWorkbook(file: Blob, options: ParsingOptions = {}): Promise<WorkBook> {
  if (file.size > largestFile) throw new Error('it is too large')
  const [library, bytes] = await Promise.all([loadXlsx(), file.arrayBuffer()])
  /** The first four bytes of the file, which tell what kind of file it is. */
  const signature = bytes.byteLength < 4 ? 0 : new DataView(bytes).getUint32(0)
  const settings: ParsingOptions = {
    dense: true,
    cellFormula: false,
    cellHTML: false,
    cellText: false,
    cellNF: true,
    ...options,
  }
  if (signature === 0x504b0304) {
    const entries = await unpack(bytes, /\.(xml|rels|bin)$/i).catch(() => {
      throw new Error('the file is damaged, or holds too much')
    })
    return readArchive(library, entries, settings)
  }
  // Besides zip archives, only files in the old Excel format are read: the library would take any other file for a CSV file.
  if (signature !== 0xd0cf11e0) throw new Error('it does not hold an Excel workbook')
  return readWhole(() => library.read(bytes, { type: 'array', ...settings }), settings)
}

/** Reads a workbook from the files of its zip archive. */
function readArchive(
  { CFB, ...library }: Library,
  entries: Map<string, Uint8Array>,
  settings: ParsingOptions,
): WorkBook {
  if (!entries.has('[Content_Types].xml')) throw new Error('it does not hold an Excel workbook')
  const archive = CFB.utils.cfb_new()
  for (const [name, content] of entries) {
    const isSheet = !settings.cellFormula && /sheet.*\.xml$/i.test(name)
    CFB.utils.cfb_add(archive, name, isSheet ? markUnanswered(content) : content, { unsafe: true })
  }
  const { parse_zip } = library as unknown as { parse_zip: (archive: unknown, options: ParsingOptions) => WorkBook }
  return readWhole(() => parse_zip(archive, settings), settings)
}

/** The error in a cell whose formula was saved without its result. */
export const UNANSWERED = 'a formula without its result'

/** A cell whose formula has no result, or an empty one. */
const unanswered =
  /<((?:\w+:)?)c(\s[^<>]*)>\s*<\1f(?:\s[^<>]*)?(?:\/>|>[^<]*<\/\1f>)\s*(<\1v(?:\s[^<>]*)?(?:\/>|><\/\1v>)\s*)?<\/\1c>/g

/**
 * Marks formulas that were saved without their result, as some programs do. The library would take such a cell for a blank one, and a blank cell in a
 * price workbook ends the part's price.
 */
function markUnanswered(content: Uint8Array): Uint8Array {
  const text = new TextDecoder().decode(content)
  const marked = text.replace(unanswered, (cell, prefix: string, tag: string, answer?: string) =>
    // The result of a formula may be an empty text. Its cell then has the type `str`, and isn't marked.
    answer && /\st=["']str["']/.test(tag)
      ? cell
      : `<${prefix}c${tag.replace(/\st=["']\w*["']/, '')} t="e"><${prefix}v>${UNANSWERED}</${prefix}v></${prefix}c>`,
  )
  return marked === text ? content : new TextEncoder().encode(marked)
}

/**
 * Reads a workbook. Throws if a tab that was asked for (`sheets`; all by default) is missing, because the library just leaves out tabs that it can't
 * read. Its own messages are replaced: they would tell people nothing.
 */
function readWhole(read: () => WorkBook, { sheets }: ParsingOptions): WorkBook {
  let book: WorkBook | undefined
  try {
    book = read()
  } catch (error) {
    if (/password|encrypt/i.test(String(error))) throw new Error('it is protected with a password')
  }
  const isAsked = (name: string) => sheets === undefined || [sheets].flat().includes(name)
  if (!book?.SheetNames.every(name => book.Sheets[name] || !isAsked(name)))
    throw new Error('the file is damaged, or holds no Excel workbook')
  if (book.Workbook?.WBProps?.date1904) Object.values(book.Sheets).forEach(countFrom1900)
  return book
}

/** Old workbooks from a Mac count the days of their dates from 1904. This makes them count from 1900, as all others do. */
function countFrom1900(sheet: WorkSheet): void {
  for (const cell of sheet['!data']?.flat() ?? []) {
    if (cell?.t === 'n' && /[dy]/i.test(formatOf(cell))) cell.v = Number(cell.v) + 1462
  }
}

/** A cell's number format without the text in it, so that the letters left are those of a date or a time. */
const formatOf = ({ z }: CellObject): string => String(z ?? '').replace(/"[^"]*"|\\.|\[[^\]]*\]|general/gi, '')

/** Some programs write errors as numbers, all of them below this one. */
const highestErrorCode = -2_146_820_000

/**
 * A tab's cells as they are, counted from its first row and column; blank cells are null. `isDateless`: whether a column holds no dates, such as
 * part numbers or money. Such columns, and the words for errors, need a workbook that was opened with `withCellTexts`.
 */
export function rowsOf(sheet: WorkSheet, isDateless: (column: number) => boolean = () => false): Cell[][] {
  const valueOf = (cell: CellObject | undefined, column: number): Cell => {
    if (!cell) return null
    if (cell.t === 'e' || (cell.t === 'n' && Number(cell.v) < highestErrorCode)) return { error: cell.w ?? 'an error' }
    return isDateless(column) ? typedContent(cell) : (cell.v ?? null)
  }
  const rows = Array.from(sheet['!data'] ?? [], row => Array.from(row ?? [], valueOf))
  return rows.slice(0, rows.findLastIndex(row => row.some(cell => cell !== null)) + 1)
}

/** The texts that a tab's cells show, row by row; empty for blank cells and errors. Needs a workbook that was opened with `withCellTexts`. */
export function textsOf(sheet: WorkSheet): string[][] {
  const textOf = (cell: CellObject | undefined) => (!cell || cell.t === 'e' ? '' : (cell.w ?? String(cell.v ?? '')))
  return Array.from(sheet['!data'] ?? [], row => Array.from(row ?? [], textOf))
}

/** With this option the library also reads the text of each cell, as it is shown. */
export const withCellTexts: ParsingOptions = { cellText: true }

/**
 * Whether a spreadsheet has replaced digits of this number by 0. It keeps only the first fifteen, and writes only the first six of a long number into
 * a CSV file. As the number of an account, it would then be somebody else's.
 */
export const hasLostDigits = (value: number): boolean =>
  value >= 1e15
    ? value % 10 === 0 || !Number.isSafeInteger(value)
    : value >= 1e11 && Number(value.toPrecision(6)) === value

/** A long number as a spreadsheet writes it into a CSV file: 1.23457E+11. */
const isShortened = /^\s*\d(\.\d+)?E\+(1[1-9]|[2-9]\d)\s*$/i

/**
 * What somebody typed into a cell, where the spreadsheet took the name of a part, an account or a place for a number. Leading zeros and hyphens
 * are kept, and a percentage stays text. A cell that the spreadsheet turned into a date, or whose last digits it dropped, no longer tells the name.
 */
function typedContent(cell: CellObject): Cell {
  /** The cell's type (`n` for a number), its value, and the text that it shows. */
  const { t, v, w = '' } = cell
  if (t !== 'n') return isShortened.test(String(v)) ? { error: String(v).trim() } : (v ?? null)
  const [value, format] = [Number(v), formatOf(cell)]
  if (/[dmyhs]/i.test(format)) return new Date(Math.round((value - 25569) * 86_400_000))
  if (format.includes('%')) return `${Number((value * 100).toPrecision(12))}%`
  if (hasLostDigits(value)) return { error: w || String(value) }
  /** The digits that the cell shows, without decimals. */
  const digits = w.replace(/\..*|\D/g, '')
  if (!(value > 0) || Number(digits) !== value) return value
  return /^[\d() ]*\d-[\d-]*\d$/.test(w.trim()) ? w.trim() : digits.startsWith('0') ? digits : value
}

export interface NewSheet {
  name: string
  rows: Cell[][]
  /** The widths of the columns, in characters. */
  widths: number[]
  /** The number format of figures that are not whole. Without one, they are shown as they are. */
  fractions?: string
  /** The first row and column stay in view. */
  frozen?: boolean
}

/** A name cut to this length, and without apostrophes at its ends, which Excel refuses. */
const shortened = (name: string, length: number) => name.slice(0, length).replace(/^'+|'+$/g, '')

const plainName = (name: string) => name.replace(/[:\\/?*[\]]/g, ' ').trim()

/** A name that Excel allows for a tab. */
export const sheetNameOf = (name: string): string => shortened(plainName(name), 31) || 'Sheet'

/** Valid names for tabs, each of them only once, whatever its capitals. */
function sheetNames(names: string[]): string[] {
  // Excel allows no tab with this name.
  const used = new Set(['history'])
  return names.map(name => {
    let unused = sheetNameOf(name)
    for (let n = 2; used.has(unused.toLowerCase()); n++) unused = `${shortened(plainName(name), 28) || 'Sheet'} ${n}`
    used.add(unused.toLowerCase())
    return unused
  })
}

export async function saveWorkbook(fileName: string, sheets: NewSheet[]): Promise<void> {
  const { CFB, utils, write } = await loadXlsx()
  const book = utils.book_new()
  const tabNames = sheetNames(sheets.map(({ name }) => name))
  for (const [i, { rows, widths, fractions }] of sheets.entries()) {
    const sheet = utils.aoa_to_sheet(rows, { dense: true })
    for (const cell of fractions ? sheet['!data']!.flat() : []) {
      if (cell?.t === 'n' && !Number.isInteger(cell.v)) cell.z = fractions
    }
    sheet['!cols'] = widths.map(wch => ({ wch }))
    utils.book_append_sheet(book, sheet, tabNames[i])
  }
  const archive = CFB.read(new Uint8Array(write(book, { type: 'array', bookType: 'xlsx' })), { type: 'array' })
  for (const [i, { frozen }] of sheets.entries()) {
    if (frozen) freeze(CFB.find(archive, `/xl/worksheets/sheet${i + 1}.xml`))
  }
  download(
    fileName,
    new Blob([new Uint8Array(CFB.write(archive, { type: 'array', fileType: 'zip', compression: true }))]),
  )
}

/** Keeps the first row and column in view, which the library can't do. */
function freeze(entry: { content: Uint8Array; size: number }): void {
  const panes = '<pane xSplit="1" ySplit="1" topLeftCell="B2" activePane="bottomRight" state="frozen"/>'
  const text = new TextDecoder()
    .decode(new Uint8Array(entry.content))
    .replace(/(<sheetView [^>]*)\/>/, `$1>${panes}</sheetView>`)
  entry.content = new TextEncoder().encode(text)
  entry.size = entry.content.length
}
