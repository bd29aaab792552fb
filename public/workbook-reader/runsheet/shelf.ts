// Reads the shelf from the "Set Up Sheet": which parts a store carries, and how many of each.
import { isBroken, type Unit } from '../../session/workbook/figure.ts'
import { cell, figuresOn, namesOn, setUpOf, type KeyOf, type Unread, type WorkBook } from './cells.ts'

/** A part that the store carries. `in_revenue` is false for parts that the store uses up itself. */
export interface CardLine {
  part_no: string
  in_revenue: boolean
  /** The stock level; 0 if the store carries the part, but doesn't stock it. */
  par: number | null
  /** How many gallons a piece of the part holds. */
  size_gallons: number | null
  retail_price: number | null
  /** How many quarts of the part a service takes. */
  qts_per_service: number | null
  /** The name of the service that the part is for. */
  service_label: string | null
  /** The part's place on the store's list, counted from 0. */
  sort: number
  /** This figure and the next four come from the "Pricing" tab, if it has a row for the part. */
  advisor_incentive?: number | null
  tech_incentive?: number | null
  alt_incentive?: number | null
  /** What a customer pays for other parts that one service takes, in dollars. */
  additional_parts?: number | null
  /** How long the work takes, in hours. */
  labor_time?: number | null
  /** The part's own markup, only if it differs from the store's. */
  markup?: number
}

/** The parts that a store carries. */
export interface Shelf {
  ok: true
  items: CardLine[]
  /** Parts that are listed more than once. */
  repeats: string[]
  /** Names of services that have several lines in their cell: only the first line is kept. */
  trimmed: string[]
  /** Figures and part numbers that can't be read, by tab and row. */
  unread: string[]
  /** Set if a part number can't be read: the store may carry parts that are missing here. */
  isCut?: true
}

/** The first line of a service's name, because a label on the shelf has one line. A name that was cut is noted in `trimmed`. */
function labelLine(text: string, trimmed: string[]): string | null {
  const [line = ''] = text.split(/\r?\n/, 1)
  if (line !== text) trimmed.push(line.trim())
  return line.trim() || null
}

/** A stock level as a whole number. What is stocked at all has a level of at least 1. */
const stockLevel = (par: number | null): number | null =>
  par === null ? null : par > 0 ? Math.max(1, Math.round(par)) : Math.round(par) + 0

const aboveZero = (figure: number | null): number | null => (figure !== null && figure > 0 ? figure : null)

export function parseShelf(book: WorkBook, keyOf: KeyOf): Shelf | Unread {
  const setUp = setUpOf(book)
  if (!setUp) return { ok: false, why: 'no Set Up Sheet' }
  /** `heads`: the number of the row with the headings. */
  const { rows, heads } = setUp
  const headings = (rows[heads - 1] ?? []).map((_, i) => cell(rows, heads, i + 1).toLowerCase())
  const shelf: Shelf = { ok: true, items: [], repeats: [], trimmed: [], unread: [] }
  const figureAt = figuresOn(rows, 'Set Up Sheet', shelf.unread)
  const nameAt = namesOn(rows, 'Set Up Sheet', shelf.unread)
  // The columns of gallons, retail prices and quarts are found by their headings only, and not by their places: if one is missing, another column is
  // in its place.
  const columnReader = (unit: Unit, isIt: (heading: string) => boolean) => {
    const at = headings.findIndex(isIt)
    return (row: number) => (at < 0 ? null : aboveZero(figureAt(row, at + 1, unit)))
  }
  const gallonsOn = columnReader('gallons', heading => heading.includes('gallon'))
  const retailOn = columnReader('money', heading => heading.startsWith('retail'))
  const quartsOn = columnReader('quarts', heading => /qts|quarts/.test(heading))

  /** The parts that were read already, by their keys. */
  const seenParts = new Map<string, CardLine>()
  for (let row = heads + 1; row <= Math.min(200, rows.length); row++) {
    const part_no = nameAt(row, 2)
    if (isBroken(rows[row - 1]![1])) shelf.isCut = true
    if (!part_no || part_no === '0') continue
    const par = stockLevel(figureAt(row, 3, 'pieces', 0))
    const service_label = labelLine(cell(rows, row, 8), shelf.trimmed)
    const earlier = seenParts.get(keyOf(part_no))
    if (earlier) {
      shelf.repeats.push(part_no)
      earlier.par ??= par
      earlier.service_label ??= service_label
      continue
    }
    const line: CardLine = {
      part_no,
      in_revenue: true,
      par,
      size_gallons: gallonsOn(row),
      retail_price: retailOn(row),
      qts_per_service: quartsOn(row),
      service_label,
      sort: shelf.items.length,
    }
    seenParts.set(keyOf(part_no), line)
    shelf.items.push(line)
  }
  return shelf.items.length ? shelf : { ok: false, why: 'Set Up Sheet lists no parts' }
}
