// Reads the rows of a master price workbook: its products, its price lists, and what each product costs on a list. Nothing here asks the backend or
// the page.
import {
  columnKind,
  columnsOf,
  headingsFrom,
  isPartHeading,
  keyOf,
  priceKeys,
  type Columns,
  type Key,
} from './headings.ts'
import { asSpelled, foldOnto, lengthen, twinsIn, type Spelled } from './spelling.ts'
import type { Tab } from './tabs.ts'
import {
  figureIn,
  isRemark,
  isTotal,
  parseContains,
  partKey,
  textIn,
  toCents,
  writtenIn,
  type Cell,
  type Component,
} from '../../session/index.ts'

/** The start date that is stored for prices without one. Prices with a real start date replace them. */
export const BASELINE_FROM = '1900-01-01'

/** What a cell says; null for a blank. Undefined if the tab has no such column, or if nobody can read the cell: then the value on file stays. */
type CellValue<T> = T | null | undefined

/** A product as the workbook describes it. */
export interface Product {
  part_no: string
  part_short: CellValue<string>
  description: CellValue<string>
  category: CellValue<string>
  /** What the workbook says that the product contains, in the workbook's own words. */
  contains_raw: CellValue<string>
  is_kit: boolean
  size: CellValue<string>
  size_oz: CellValue<number>
  /** How many gallons one piece treats. */
  treat_gallons: CellValue<number>
  /** How many pieces are in a case; null if that is not known. */
  case_qty: number | null
  /** The brand, if the manufacturer bills the part; else null. */
  oem: string | null
  /** The parts that a kit contains; empty for any other product. */
  components: Component[]
}

/** A part on a price list: its spiffs for advisors and technicians, and its price. */
export interface Member {
  advi: CellValue<number>
  tech: CellValue<number>
  price: CellValue<number>
}

/** What the tab "OEM Master" says of a part. */
interface OemPrice {
  price: CellValue<number>
  incentive: CellValue<number>
}

/** All that was read from a workbook. */
export interface Parsed {
  /** The products by part number, in the order in which the workbook first names them. The first row of a part describes it. */
  products: Map<string, Product>
  /** The price lists by name, each with its products by part number. */
  lists: Map<string, Map<string, Member>>
  /** The prices on the tab "OEM Master", by part number. They count on all lists. */
  oem: Map<string, OemPrice>
  /** What the person is told about the workbook before it is imported. */
  notes: {
    /** Cells that nobody can read, by tab and row. */
    unread: string[]
    /** Which column the prices of each list come from. */
    prices: Map<string, NonNullable<Columns['price']>>
    /** Parts whose price is read from an older column, because the newest one is blank, each with its tab. */
    older: string[]
    /** Sentences about a tab's later tables: which unknown headings they have, and which headings of the first table they lack. */
    renamed: Set<string>
    /** Parts of the workbook that are missing on its tab "OEM Master", although the catalogue says that the manufacturer bills them. */
    untagged: string[]
    /** How often a part number was repeated on a price list. */
    dupes: number
    /** Part numbers that a spreadsheet turned into dates, by tab. */
    dates: { tab: string; date: Date }[]
    /** How many products have contents that name no part. */
    notKits: number
    /** The tabs that were not read: those without part numbers (`skipped`), and those of earlier years (`history`). */
    skipped: string[]
    history: string[]
    /** The tabs that are priced for one group of dealers. */
    matrix: string[]
    /** Which column the prices of a matrix come from, by tab. A matrix is a tab that is priced for one group of dealers. */
    priceRule: Map<string, string>
    /** Part numbers as written, and what they were read as. */
    folded: Map<string, string>
    /** New part numbers that differ from some on file only by leading zeros, each with the parts that it may mean. */
    twins: Map<string, Spelled[]>
    /** Part numbers of a matrix (a tab that is priced for one group of dealers) that the catalogue lacks, and those that `lengthen` leaves short. */
    newParts: Set<string>
  }
  /** Whether prices are imported, and not only products and spiffs. */
  withPricing: boolean
  /** Whether somebody has chosen that the manufacturer no longer bills the parts that are missing on the tab "OEM Master". */
  untags: boolean
  /** What the workbook has columns for: nothing else is written. */
  seenCols: Set<Key>
  /** The day from which the prices count. */
  priceFrom: string
}

/** What the person has chosen, and what the catalogue has. */
export interface ReadOptions {
  /** Whether prices are imported, and not only products and spiffs. */
  withPricing: boolean
  /** The day from which the prices count. */
  priceFrom: string
  /** Whether the manufacturer no longer bills the parts that the tab "OEM Master" lacks. */
  untags?: boolean
  /** What somebody has chosen for new part numbers that resemble one on file: that part's number, or the new number for a part of its own. */
  meant?: ReadonlyMap<string, string>
  /** The catalogue's part numbers. */
  catalogue: Spelled[]
}

/** Reads the tabs, and notes on each how many parts it gave. */
export function readTabs(
  tabs: Tab[],
  { withPricing, priceFrom, untags = false, meant = new Map(), catalogue }: ReadOptions,
): Parsed {
  const PARSED: Parsed = {
    products: new Map(),
    lists: new Map(),
    oem: new Map(),
    withPricing,
    untags,
    seenCols: new Set(),
    priceFrom: withPricing ? priceFrom : BASELINE_FROM,
    notes: {
      unread: [],
      prices: new Map(),
      older: [],
      renamed: new Set(),
      untagged: [],
      dupes: 0,
      dates: [],
      notKits: 0,
      skipped: [],
      history: [],
      matrix: [],
      priceRule: new Map(),
      folded: new Map(),
      twins: new Map(),
      newParts: new Set(),
    },
  }
  /** The part numbers on all tabs of a kind, as `partKey` compares them. */
  const numbersOn = (wanted: Tab['kind']) =>
    new Set(
      tabs.flatMap(({ kind, headings, rows }) => {
        // "OEM Master" has them in its first column, whatever the heading is.
        const column = kind === 'oem' ? 0 : columnsOf(headings, null).at.get('part_no')!
        return kind === wanted ? rows.map(row => partKey(textIn(row[column]))) : []
      }),
    )
  /** Finds the part on file that a short number may mean. The page asks, because it may also be the number of a new part. */
  const lengthened = lengthen(catalogue, [numbersOn('list'), numbersOn('oem')])
  /**
   * Functions that look up a part number of the workbook in the catalogue. `fold`: one from a price list or the tab "OEM Master" (`list`), or from a
   * tab that is priced for one group of dealers (`matrix`). `spelled`: one with other capitals or blanks. `twinsOf`: parts that differ from it only by
   * leading zeros.
   */
  const [fold, spelled, twinsOf] = [
    { matrix: foldOnto(catalogue), list: (part_no: string) => ({ part_no, isNew: lengthened(part_no).isNew }) },
    asSpelled(catalogue),
    twinsIn(catalogue),
  ]
  /** The catalogue's part number for one of the workbook. If it may mean a part with another number, that is the one that somebody has chosen. */
  const partOf = (written: string) => {
    const part = spelled(written)
    const long = lengthened(part).part_no
    const twins = long === part ? twinsOf(part) : catalogue.filter(({ part_no }) => part_no === long)
    if (twins.length) PARSED.notes.twins.set(part, twins)
    return (twins.length && meant.get(part)) || part
  }
  for (const tab of tabs) {
    if (tab.kind === 'skipped' || tab.kind === 'history') PARSED.notes[tab.kind].push(tab.name)
    if (tab.kind === 'oem') tab.n = readOem(tab, PARSED, partOf)
    if (tab.kind === 'list' || tab.kind === 'matrix') tab.n = readList(tab, PARSED, fold[tab.kind], partOf)
  }
  for (const part of PARSED.oem.keys()) {
    const product = PARSED.products.get(part)
    if (product) product.oem = brandOf(product.description ?? '')
  }
  /** Whether the catalogue says that the manufacturer bills a part, and the workbook doesn't. */
  const isLost = ({ part_no, oem }: Spelled) =>
    oem && PARSED.products.has(part_no) && !PARSED.products.get(part_no)!.oem
  if (PARSED.oem.size) PARSED.notes.untagged = catalogue.filter(isLost).map(({ part_no }) => part_no)
  return PARSED
}

/** The brand of a part that the manufacturer bills, told by the part's description. */
function brandOf(description: string): string {
  if (/ac\s*delco/i.test(description)) return 'ACDelco'
  return /motorcraft/i.test(description) ? 'Motorcraft' : 'OEM'
}

/** The largest figure that the catalogue can hold. Anything above is no amount, but a number of another kind. */
const maxFigure = 999_999_999

/** Reads the cells of one row; what can't be read, or can't be right, is noted. */
function readerOf({ name, from, height }: Tab, row: number, { unread, older }: Parsed['notes']) {
  const note = (written: string) => void unread.push(`${name} row ${from + (row % height)}: ${written}`)
  /** The figure in a cell. Undefined, and noted, if nobody can read it, or if it is below `least` or too large for the catalogue. */
  const figureFrom = (cell: Cell | undefined, least: number): CellValue<number> => {
    const figure = figureIn(cell, note)
    return figure && (figure < least || figure > maxFigure) ? note(writtenIn(cell)) : figure
  }
  const money = (cell: Cell | undefined): CellValue<number> => {
    const amount = figureFrom(cell, 0)
    return amount ? toCents(amount) : amount
  }
  return {
    note,
    noteOlder: (part: string) => void older.push(`${part} (${name})`),
    money,
    /** A price of 0 can't be right: a look-up in a spreadsheet says 0 where it finds a blank. */
    price: (cell: Cell | undefined): CellValue<number> => {
      const price = money(cell)
      return price === 0 ? note('a price of 0') : price
    },
    text: (cell: Cell | undefined): CellValue<string> =>
      textIn(cell) || (writtenIn(cell) ? note(writtenIn(cell)) : null),
    number: (cell: Cell | undefined): CellValue<number> => figureFrom(cell, -maxFigure),
  }
}

/** Reads the tab "OEM Master" into `oem`. Answers how many parts there are. */
function readOem(
  tab: Tab,
  { oem, notes, withPricing, priceFrom }: Parsed,
  partOf: (written: string) => string,
): number {
  const { name, headings, rows } = tab
  /** Whether each column is headed "Dealer cost from …". */
  const dealerCost = headings.map(heading => /^dealer cost from/i.test(heading))
  /** The first column headed "Dealer cost from …"; -1 if there is none. */
  const first = dealerCost.indexOf(true)
  /** The last column headed "Dealer cost from …". The price is read from it. */
  const price = dealerCost.lastIndexOf(true)
  // Without the heading "Dealer cost from …", the prices are found as on any other tab.
  const usual = first < 0 ? columnsOf(headings, priceFrom) : null
  if (withPricing && usual?.price) notes.prices.set(name, usual.price)
  /** The column of the incentives; -1 if there is none. */
  const incentive = headings.findIndex((heading, i) => first >= 0 && i > first && /^incentive/i.test(heading))
  for (const [i, row] of rows.entries()) {
    const read = readerOf(tab, i, notes)
    if (row[0] instanceof Date) notes.dates.push({ tab: name, date: row[0] })
    const part = row[0] instanceof Date ? null : read.text(row[0])
    // The row of headings may be among these rows, below a title. It is left out, and so are totals.
    if (part && part !== headings[0] && !isTotal(part))
      oem.set(partOf(part), {
        price: usual?.price?.read ? memberOf(part, row, usual, read).price : read.price(row[price]),
        incentive: read.money(row[incentive]),
      })
  }
  return oem.size
}

const quoted = (headings: string[]) => headings.map(heading => `“${heading}”`).join(', ')

/** Reads a tab with a price list. Answers how many parts it has added to the list. */
function readList(
  tab: Tab,
  { products, lists, notes, seenCols, withPricing, priceFrom }: Parsed,
  fold: ReturnType<typeof foldOnto>,
  partOf: (written: string) => string,
): number {
  /** The day from which prices count; null if no prices are read. */
  const from = withPricing ? priceFrom : null
  /** What the columns of the tab's first table hold. */
  const first = columnsOf(tab.headings, from)
  let [headings, columns] = [tab.headings, first]
  /** Notes in `seenCols` what the columns of the table that is being read hold. */
  const noteColumns = () => columns.at.forEach((_, key) => seenCols.add(columnKind(key)))
  noteColumns()
  const isMatrix = tab.kind === 'matrix'
  if (withPricing && columns.price) notes.prices.set(tab.name, columns.price)
  if (isMatrix) {
    notes.matrix.push(tab.name)
    if (withPricing) notes.priceRule.set(tab.name, priceRule(columns, tab.headings))
  }
  /** The parts of the list with their prices, by part number. A list may be spread over several tabs. */
  const members = lists.get(tab.name) ?? new Map<string, Member>()
  /** How many parts the list has from other tabs. */
  const before = members.size
  for (const [i, row] of tab.rows.entries()) {
    // Lists that are side by side on the tab follow each other here. Each begins with the headings of the tab's first table.
    if (i % tab.height === 0) [headings, columns] = [tab.headings, first]
    const newHeadings = headingsFrom(row, tab.headings, headings)
    if (newHeadings) {
      headings = newHeadings
      columns = columnsOf(newHeadings, from)
      noteColumns()
      const kinds = new Set([...columns.at.keys()].map(columnKind))
      /** The headings of the first table that this one lacks. */
      const lost = [...first.at].flatMap(([key, at]) => (kinds.has(columnKind(key)) ? [] : tab.headings[at] || key))
      const unknown = newHeadings.filter((heading, i) => heading && heading === textIn(row[i]) && !keyOf(heading))
      if (lost.length && unknown.length) notes.renamed.add(`${tab.name} has ${quoted(unknown)} and no ${quoted(lost)}`)
      continue
    }
    const readCells = readerOf(tab, i, notes)
    /** The cells that may have the part number. */
    const cells = [row[columns.at.get('part_no')!], row[columns.alternate ?? -1]]
    /** The part number as the tab has it. */
    const written = textIn(cells[0]) || textIn(cells[1])
    const date = cells.find(cell => cell instanceof Date)
    if (date && !written) notes.dates.push({ tab: tab.name, date })
    else if (!written) cells.forEach(readCells.text)
    if (['', '0', '.'].includes(written) || isTotal(written) || isPartHeading(written)) continue
    // On a matrix, a tab that is priced for one group of dealers, headings and empty places are among the part numbers. They are told by having no
    // digit.
    if (isMatrix && !/\d/.test(written)) continue
    // A list has remarks among its parts, alone in their row: "Prices valid until 12/31".
    if ((isRemark(written) || /\p{L}{4}.*\s|\s.*\p{L}{4}/u.test(written)) && row.filter(writtenIn).length === 1) {
      readCells.note(written)
      continue
    }
    const spelled = fold(written)
    const part = partOf(spelled.part_no)
    if (spelled.part_no !== written) notes.folded.set(written, part)
    if (spelled.isNew && part === spelled.part_no) notes.newParts.add(part)
    if (!products.has(part)) {
      const product = productOf(part, row, columns, readCells)
      products.set(part, product)
      if (product.contains_raw && !product.is_kit) notes.notKits += 1
    }
    if (members.has(part)) notes.dupes += 1
    else members.set(part, memberOf(part, row, columns, readCells))
  }
  lists.set(tab.name, members)
  return members.size - before
}

type Reader = ReturnType<typeof readerOf>

/** Reads a row's cell by the meaning of its heading; undefined where the tab has no such column. */
const byColumn =
  <T>(row: Cell[], { at }: Columns, read: (cell: Cell | undefined) => CellValue<T>) =>
  (key: Key): CellValue<T> =>
    at.has(key) ? read(row[at.get(key)!]) : undefined

function productOf(part_no: string, row: Cell[], columns: Columns, read: Reader): Product {
  const textAt = byColumn(row, columns, read.text)
  const numberAt = byColumn(row, columns, read.number)
  const description = textAt('description')
  const contains = textAt('contains')
  /** Whether the column of contents only repeats the description. */
  const isRepeat = !!contains && contains.toLowerCase() === description?.toLowerCase()
  // If the description can't be read, nobody knows whether the contents only repeat it. Then the contents on file stay.
  const isUnclear = description === undefined && columns.at.has('description')
  const contains_raw = isRepeat ? null : isUnclear ? undefined : contains
  const components = parseContains(contains_raw ?? null, description ?? null, part_no)
  return {
    part_no,
    part_short: textAt('part_short'),
    description,
    category: textAt('category'),
    contains_raw,
    components,
    is_kit: components.length > 0,
    size: textAt('size'),
    size_oz: numberAt('size_oz'),
    treat_gallons: numberAt('treat'),
    case_qty: Math.max(0, Math.round(numberAt('case_qty') ?? 0)) || null,
    oem: null,
  }
}

function memberOf(part: string, row: Cell[], columns: Columns, read: Reader): Member {
  const moneyAt = byColumn(row, columns, read.money)
  /** What advisors and technicians are paid for the part. */
  const [advi, tech] = [moneyAt('advi'), moneyAt('tech')]
  const key = priceColumn(columns)
  // Where the newest column is blank, the price of an earlier year still holds.
  const places = key ? [columns.at.get(key)!, ...columns.earlier] : []
  const place = places.find(i => writtenIn(row[i])) ?? places[0]!
  const price = key && read.price(row[place])
  if (typeof price === 'number' && place !== places[0]) read.noteOlder(part)
  if (typeof price !== 'number' || key !== 'price_inv') return { advi, tech, price }
  const isUnclear = (spiff: CellValue<number>, column: Key) => spiff === undefined && columns.at.has(column)
  /** Whether both spiffs are known. A price on an invoice includes them. */
  const isKnown = !isUnclear(advi, 'advi') && !isUnclear(tech, 'tech')
  return { advi, tech, price: isKnown ? read.price(toCents(price - (tech ?? 0) - (advi ?? 0))) : undefined }
}

/** What the prices of a tab are read from, as a name of `HDR`; undefined if the tab has none. */
const priceColumn = ({ at }: Columns): Key | undefined => priceKeys.find(key => at.has(key))

/** Tells in words from which column the prices come on a tab that is priced for one group of dealers. */
function priceRule(columns: Columns, headings: string[]): string {
  const key = priceColumn(columns)
  if (!key) return 'no cost column found'
  if (key === 'price_net') return 'Part Cost Less Incentive'
  return key === 'price_inv'
    ? 'Part Cost on Invoice, less the tech and advisor incentives'
    : headings[columns.at.get(key)!]!
}
