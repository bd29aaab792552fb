// Reads the "Pricing" tab: for each part, the incentives of the store's people, the time that the work takes, and the markup.
import type { Unit } from '../../session/workbook/figure.ts'
import { assign } from '../../theme/index.ts'
import type { Card } from './card.ts'
import { cell, figuresOn, namesOn, rowsNamed, type KeyOf, type Rows, type Unread, type WorkBook } from './cells.ts'
import type { Shelf } from './shelf.ts'

/** What the "Pricing" tab says of a part. */
interface PricingRow {
  part_no: string
  /** The row's number on the "Pricing" tab. */
  row: number
  /** This incentive and the next two are in dollars. */
  advisor_incentive: number | null
  tech_incentive: number | null
  alt_incentive: number | null
  /** What a customer pays for other parts that one service takes, in dollars. */
  additional_parts: number | null
  /** How long the work takes, in hours. */
  labor_time: number | null
  /** A fraction of the cost. */
  markup: number | null
}

/** What was read from the "Pricing" tab. */
export interface Pricing {
  ok: true
  /** The rows of the "Pricing" tab by the parts' keys (`KeyOf`), in the order in which they stand there. */
  byPart: Map<string, PricingRow>
  /** Parts that are listed more than once: only their first row counts. */
  repeats: string[]
  /** Texts in the column of part numbers that are no part numbers. */
  skipped: string[]
  /** The first row of the list of supplies and standard times, which is below the parts; null without such a list. */
  legendRow: number | null
  /** Whether the tab has columns of incentives, and one of the time that the work takes (`hasTime`). */
  hasIncentives: boolean
  hasTime: boolean
  /** Figures and part numbers that can't be read, by tab and row. */
  unread: string[]
}

/** How well the "Pricing" tab and the shelf fit together. */
export interface Priced {
  /** How many of the parts that the store carries have a row on the "Pricing" tab. */
  matched: number
  /** Parts that the store carries, but that have no row on the "Pricing" tab. */
  noPricingRow: string[]
  /** Parts with a row on the "Pricing" tab that the store doesn't carry. */
  noShelfLine: string[]
}

/** Patterns for the headings of the "Pricing" tab. The first pattern that matches a heading tells what its column holds. */
const headings: [string, RegExp][] = [
  ['part', /^part\s*#/i],
  ['advisor_incentive', /^advisor\s*incentive/i],
  ['tech_incentive', /^tech\s*incentive/i],
  ['alt_incentive', /^alt\s*incentive/i],
  ['additional_parts', /^additional\s*parts/i],
  ['labor_time', /^time$/i],
  ['markup', /^parts\s*mark\s*-?\s*up/i],
]
/** If several columns have one of these headings, the first column counts, because the others hold results of the sheet's own formulas. */
const firstColumnCounts = ['part', 'markup']

/** The numbers of the tab's columns, by what the columns hold, such as `labor_time`. */
function columnsOf(rows: Rows, row: number): Map<string, number> {
  const columns = new Map<string, number>()
  for (const i of rows[row - 1]!.keys()) {
    const name = headings.find(([, heading]) => heading.test(cell(rows, row, i + 1)))?.[0]
    if (name && !(firstColumnCounts.includes(name) && columns.has(name))) columns.set(name, i + 1)
  }
  return columns
}

/** The first row that has a cell with this text, of the rows after `below` and up to `last`. */
function rowWith(rows: Rows, text: RegExp, below: number, last: number): number | null {
  for (let row = below + 1; row <= Math.min(last, rows.length); row++) {
    if (rows[row - 1]!.some((_, i) => text.test(cell(rows, row, i + 1)))) return row
  }
  return null
}

const isPart = (text: string) => /^(?=.*\d)[a-z\d][a-z\d/-]*$/i.test(text)

export function parsePricing(book: WorkBook, keyOf: KeyOf): Pricing | Unread {
  const rows = rowsNamed(book, 'pricing', () => true)
  if (!rows) return { ok: false, why: 'no Pricing tab' }
  /** The number of the row with the headings. */
  const heads = rowWith(rows, /^part\s*#/i, 0, 12)
  if (!heads) return { ok: false, why: 'no "Part #" column on the Pricing tab' }
  const columnsByName = columnsOf(rows, heads)
  const legendRow = rowWith(rows, /^(name of service|recommended times)$/i, heads, rows.length)

  const pricing: Pricing = {
    ok: true,
    byPart: new Map(),
    repeats: [],
    skipped: [],
    legendRow,
    hasIncentives: ['advisor_incentive', 'tech_incentive', 'alt_incentive'].some(name => columnsByName.has(name)),
    hasTime: columnsByName.has('labor_time'),
    unread: [],
  }
  const figureAt = figuresOn(rows, 'Pricing', pricing.unread)
  const nameAt = namesOn(rows, 'Pricing', pricing.unread)
  for (let row = heads + 1; row <= rows.length; row++) {
    const part_no = nameAt(row, columnsByName.get('part')!)
    if (!part_no || part_no === '0') continue
    if (!isPart(part_no)) {
      pricing.skipped.push(part_no)
      continue
    }
    const key = keyOf(part_no)
    if (pricing.byPart.has(key)) {
      pricing.repeats.push(part_no)
      continue
    }
    const figure = (name: string, unit: Unit = 'money') => figureAt(row, columnsByName.get(name) ?? 0, unit)
    pricing.byPart.set(key, {
      part_no,
      row,
      advisor_incentive: figure('advisor_incentive'),
      tech_incentive: figure('tech_incentive'),
      alt_incentive: figure('alt_incentive'),
      additional_parts: figure('additional_parts') || null,
      labor_time: legendRow && row >= legendRow ? null : figure('labor_time', 'hours'),
      markup: figure('markup', 'share'),
    })
  }
  return pricing.byPart.size ? pricing : { ok: false, why: 'the Pricing tab lists no parts' }
}

/**
 * If the workbook states no markup for its store (`card`), takes the one that most parts have. Has to run before `applyPricing`, which notes a part's
 * markup only if it differs from the store's.
 */
export function markupFromPricing(card: Card, pricing: Pricing | Unread): void {
  if (card.markup !== null || !pricing.ok) return
  /** How many parts have a markup, by that markup. */
  const counts = new Map<number, number>()
  for (const { markup } of pricing.byPart.values()) {
    const rounded = Math.round((markup ?? 0) * 10_000) / 10_000
    if (rounded > 0) counts.set(rounded, (counts.get(rounded) ?? 0) + 1)
  }
  /** How many parts have the most frequent markup. */
  const most = Math.max(...counts.values())
  const found = [...counts].find(([, count]) => count === most)
  if (found) assign(card, { markup: found[0], markupFrom: 'pricing' })
}

/** Writes the figures of the "Pricing" tab into the lines of the shelf. `markup` is the store's: a part's markup is noted only if it differs. */
export function applyPricing(
  shelf: Shelf | Unread,
  pricing: Pricing | Unread,
  markup: number | null,
  keyOf: KeyOf,
): Priced {
  const priced: Priced = { matched: 0, noPricingRow: [], noShelfLine: [] }
  if (!shelf.ok || !pricing.ok) return priced
  /** The rows of the parts that the store carries. */
  const taken = new Set<PricingRow>()
  for (const line of shelf.items) {
    const row = pricing.byPart.get(keyOf(line.part_no))
    if (!row) {
      priced.noPricingRow.push(line.part_no)
      continue
    }
    taken.add(row)
    priced.matched++
    if (pricing.legendRow && row.row >= pricing.legendRow) line.in_revenue = false
    const { advisor_incentive, tech_incentive, alt_incentive, additional_parts, labor_time } = row
    assign(line, { advisor_incentive, tech_incentive, alt_incentive, additional_parts, labor_time })
    // A line gets a markup only where it differs from the store's. Without one it follows the store's, also when that changes.
    const own = row.markup ?? 0
    if (own > 0 && own <= 10 && markup !== null && Math.abs(own - markup) > 0.000_05) line.markup = own
  }
  priced.noShelfLine = [...pricing.byPart.values()].filter(row => !taken.has(row)).map(({ part_no }) => part_no)
  return priced
}
