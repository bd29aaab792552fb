// The rows of a master price workbook as products, price lists and their members. Nothing here asks the backend or the page.
import { num, txt } from './cells.ts'
import { columnKind, columnsOf, type Columns, type Key } from './headings.ts'
import { foldOnto, type Spelled } from './spelling.ts'
import type { Tab } from './tabs.ts'
import { parseContains, toCents, type Cell, type Component } from '../../session/index.ts'

/** The date of prices without one: any real date supersedes it. */
export const BASELINE_FROM = '1900-01-01'

export interface Product {
  part_no: string
  part_short: string | null
  description: string | null
  category: string | null
  contains_raw: string | null
  is_kit: boolean
  size: string | null
  size_oz: number | null
  treat_gallons: number | null
  case_qty: number | null
  oem: string | null
  components: Component[]
}

export interface Member {
  advi: number | null
  tech: number | null
  price: number | null
}

interface OemPrice {
  price: number | null
  incentive: number | null
}

export interface Parsed {
  /** By part number, in the order they first appear; the first row of a part describes it. */
  products: Map<string, Product>
  /** By list name, each list's members by part number. */
  lists: Map<string, Map<string, Member>>
  /** Corporate prices by part number. */
  oem: Map<string, OemPrice>
  notes: {
    /** Part numbers repeated within a tab. */
    dupes: number
    /** Part numbers that a spreadsheet turned into dates, by tab. */
    dates: { tab: string; date: Date }[]
    /** Products whose contents name no part. */
    notKits: number
    skipped: string[]
    history: string[]
    matrix: string[]
    /** Which column a matrix tab's prices come from. */
    priceRule: Map<string, string>
    /** Part numbers as written, and what they were read as. */
    folded: Map<string, string>
    /** Parts of a matrix that the catalogue lacks. */
    newParts: Set<string>
  }
  withPricing: boolean
  /** What the workbook has columns for: nothing else is written. */
  seenCols: Set<Key>
  priceFrom: string
}

export interface Reading {
  withPricing: boolean
  priceFrom: string
  /** The catalogue's part numbers; needed when there is a matrix, which spells them its own way. */
  catalogue: Spelled[]
}

/** Reads the tabs, and notes on each how many parts it gave. */
export function readTabs(tabs: Tab[], { withPricing, priceFrom, catalogue }: Reading): Parsed {
  const PARSED: Parsed = {
    products: new Map(),
    lists: new Map(),
    oem: new Map(),
    withPricing,
    seenCols: new Set(),
    priceFrom: withPricing ? priceFrom : BASELINE_FROM,
    notes: {
      dupes: 0,
      dates: [],
      notKits: 0,
      skipped: [],
      history: [],
      matrix: [],
      priceRule: new Map(),
      folded: new Map(),
      newParts: new Set(),
    },
  }
  const fold = foldOnto(catalogue)
  for (const tab of tabs) {
    if (tab.kind === 'skipped' || tab.kind === 'history') PARSED.notes[tab.kind].push(tab.name)
    if (tab.kind === 'oem') tab.n = readOem(tab, PARSED)
    if (tab.kind === 'list' || tab.kind === 'matrix') tab.n = readList(tab, PARSED, fold)
  }
  for (const part of PARSED.oem.keys()) {
    const product = PARSED.products.get(part)
    if (product) product.oem = brandOf(product.description ?? '')
  }
  return PARSED
}

function brandOf(description: string): string {
  if (/ac\s*delco/i.test(description)) return 'ACDelco'
  return /motorcraft/i.test(description) ? 'Motorcraft' : 'OEM'
}

function readOem({ name, headings, rows }: Tab, { oem, notes }: Parsed): number {
  const dealerCost = headings.map(heading => /^dealer cost from/i.test(heading))
  const first = dealerCost.indexOf(true)
  const price = dealerCost.lastIndexOf(true)
  const incentive = headings.findIndex((heading, i) => first >= 0 && i > first && /^incentive/i.test(heading))
  for (const row of rows) {
    if (row[0] instanceof Date) notes.dates.push({ tab: name, date: row[0] })
    if (txt(row[0])) oem.set(txt(row[0]), { price: num(row[price]), incentive: num(row[incentive]) })
  }
  return oem.size
}

function readList(
  tab: Tab,
  { products, lists, notes, seenCols, withPricing }: Parsed,
  fold: ReturnType<typeof foldOnto>,
): number {
  const columns = columnsOf(tab.headings, withPricing)
  for (const key of columns.at.keys()) seenCols.add(columnKind(key))
  const isMatrix = tab.kind === 'matrix'
  if (isMatrix) {
    notes.matrix.push(tab.name)
    if (withPricing) notes.priceRule.set(tab.name, priceRule(columns, tab.headings))
  }
  const members = new Map<string, Member>()
  for (const row of tab.rows) {
    const cells = [row[columns.at.get('part_no')!], row[columns.alternate ?? -1]]
    const written = txt(cells[0]) || txt(cells[1])
    const date = cells.find(cell => cell instanceof Date)
    if (date && !written) notes.dates.push({ tab: tab.name, date })
    if (['', '0', '.'].includes(written)) continue
    // Headings and empty places of a matrix stand among its parts.
    if (isMatrix && !/\d/.test(written)) continue
    const part = isMatrix ? fold(written) : { part_no: written, isNew: false }
    if (part.part_no !== written) notes.folded.set(written, part.part_no)
    if (part.isNew) notes.newParts.add(part.part_no)
    if (!products.has(part.part_no)) {
      const product = productOf(part.part_no, row, columns)
      products.set(part.part_no, product)
      if (product.contains_raw && !product.is_kit) notes.notKits += 1
    }
    if (members.has(part.part_no)) notes.dupes += 1
    else members.set(part.part_no, memberOf(row, columns))
  }
  lists.set(tab.name, members)
  return members.size
}

/** A cell by what its column is; blank where the tab has no such column. */
const cellOf = (row: Cell[], { at }: Columns, key: Key) => row[at.get(key) ?? -1]

function productOf(part_no: string, row: Cell[], columns: Columns): Product {
  const text = (key: Key) => txt(cellOf(row, columns, key)) || null
  const number = (key: Key) => num(cellOf(row, columns, key))
  const description = text('description')
  const contains = text('contains')
  const contains_raw = contains?.toLowerCase() === description?.toLowerCase() ? null : contains
  const components = parseContains(contains_raw, description, part_no)
  return {
    part_no,
    part_short: text('part_short'),
    description,
    category: text('category'),
    contains_raw,
    components,
    is_kit: components.length > 0,
    size: text('size'),
    size_oz: number('size_oz'),
    treat_gallons: number('treat'),
    case_qty: Math.max(0, Math.round(number('case_qty') ?? 0)) || null,
    oem: null,
  }
}

function memberOf(row: Cell[], columns: Columns): Member {
  const number = (key: Key) => num(cellOf(row, columns, key))
  const [advi, tech] = [number('advi'), number('tech')]
  return { advi, tech, price: priceOf() }

  function priceOf(): number | null {
    const key = priceColumn(columns)
    const price = key ? number(key) : null
    return price === null || key !== 'price_inv' ? price : toCents(price - (tech ?? 0) - (advi ?? 0))
  }
}

const priceColumn = ({ at }: Columns): Key | undefined =>
  (['price', 'price_net', 'price_inv', 'price_plain'] as const).find(key => at.has(key))

function priceRule(columns: Columns, headings: string[]): string {
  const key = priceColumn(columns)
  if (!key) return 'no cost column found'
  if (key === 'price_net') return 'Part Cost Less Incentive'
  return key === 'price_inv'
    ? 'Part Cost on Invoice, less the tech and advisor incentives'
    : headings[columns.at.get(key)!]!
}
