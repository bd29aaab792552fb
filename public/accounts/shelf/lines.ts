// The open account's shelf as it is edited: its lines, in the order that the rep walks.
import { exactPart, normPart, resolvePart } from '../../session/index.ts'
import { page, type Product, type ShelfLine } from '../state.ts'
import { inCents, num } from './pricing.ts'

/** A line as it is stored, and what only the page knows of it. A new line gets its id when the page lists what a save would write. */
export type Line = Partial<ShelfLine> & {
  part_no: string
  /** Somebody has typed the description, so it no longer changes with the part number. */
  service_typed?: boolean
  /** The description that was last filled in from the catalogue. */
  _autoDesc?: string | null
  /** Whether the line's part number was last drawn as a duplicate. */
  _wasDupe?: boolean
}

/** The columns of a line that hold numbers. */
export const figureColumns = [
  'par',
  'advisor_incentive',
  'tech_incentive',
  'alt_incentive',
  'container_incentive',
  'additional_parts',
  'labor_time',
  'size_gallons',
  'qts_per_service',
  'retail_price',
  'labor_price',
  'labor_rate',
  'markup',
] as const

/** A request to change a line's incentives that waits for approval: from the `old` shares to the `new` ones. */
export interface WaitingChange {
  id: string
  part_no: string
  old: Triplet
  new: Triplet
}

/** The three shares of a line's incentive: the advisor's, the technician's, and a third one that the screen calls ALT. */
export type Triplet = (number | null)[]
/** The columns that hold a line's three incentives: the advisor's, the technician's, and the third one, called ALT. */
export const INC_KEYS = ['advisor_incentive', 'tech_incentive', 'alt_incentive'] as const

/** All that the Products / Pricing card knows: the shelf of the open account. */
export const shelf = {
  /** The id of the account that the shelf belongs to. */
  of: '',
  /** The lines as they are now, saved or not. */
  SHELF: [] as Line[],
  /** Which view shows: the parts with their stock levels, or their prices. */
  SHELF_VIEW: 'stock' as 'stock' | 'pricing',
  /** The column that the lines were last sorted by; null once somebody has dragged one. */
  SHELF_SORT: null as 'part_no' | 'service_label' | 'par' | null,
  /** The incentives in force, by line, as last read or written. */
  SHELF_LIVE: new Map<string, Triplet>(),
  /** Changes of incentives that wait for approval, by their line; null when they could not be read. */
  SPIFF_PENDING: null as Map<string, WaitingChange> | null,
  /**
   * By line: the request for other incentives that its boxes show, or that was made on this page. A save withdraws only these requests: nobody here
   * has seen any others.
   */
  SPIFF_SHOWN: new Map<string, WaitingChange>(),
  /** What a container of each part costs. The key, from `keyOf`, is the same for every spelling of a part number. */
  COSTS: new Map<string, number>(),
  /** Incentives that differ from those of the territory's other accounts: a note for the tooltip, by part number in capitals. */
  OUTLIERS: new Map<string, string>(),
}

/**
 * The product behind each part number as it is typed on the shelf. Kept until the catalogue is read again, because each keystroke looks up the
 * products of all lines. `from`: the catalogue in which the products were found. `of`: the products, by part number as typed.
 */
let productsByPart = { from: page.PRODUCT_BY, of: new Map<string, Product | null>() }

/** The product that a typed part number means; null if the catalogue has none, or several that it could mean. */
export function resolveProduct(part: string | null | undefined): Product | null {
  if (productsByPart.from !== page.PRODUCT_BY) productsByPart = { from: page.PRODUCT_BY, of: new Map() }
  const spelled = part ?? ''
  const known = productsByPart.of.get(spelled)
  if (known !== undefined) return known
  const product = resolvePart({ exact: page.PRODUCT_BY, loose: page.PRODUCT_LOOSE }, part)
  productsByPart.of.set(spelled, product)
  return product
}

/** A key that is the same for every spelling of a part number. If only leading zeros tell two products apart, their keys differ, too. */
export const keyOf = (part: string | null | undefined): string =>
  exactPart(resolveProduct(part)?.part_no) || normPart(part)

/** Whether a line holds anything: a part number, a description or a figure. */
export const saysAnything = (line: Line): boolean =>
  !!(line.part_no.trim() || line.service_label?.trim()) || figureColumns.some(key => num(line[key]) !== null)

/** The lines that have a part number. */
export const liveShelf = (lines: Line[] = shelf.SHELF): Line[] =>
  lines.map(line => ({ ...line, part_no: line.part_no.trim() })).filter(({ part_no }) => part_no)

/**
 * Keeps each part on its row in the database, because its prices and sales belong to that row. When a line takes over the part number of another
 * line, which has a different one now, the two exchange their ids. Otherwise neither could be saved: each part would still be on the other's row.
 */
export function keepPartsOnRows(): void {
  const rows = new Map(page.SHELVES.get(shelf.of)?.map(({ part_no, id }) => [keyOf(part_no), id]))
  const rowOf = ({ part_no }: Line) => rows.get(keyOf(part_no))
  for (const line of shelf.SHELF) {
    const row = rowOf(line)
    const other = row && row !== line.id && shelf.SHELF.find(({ id }) => id === row)
    if (other && rowOf(other) !== row) [line.id, other.id] = [other.id, line.id]
  }
}

/**
 * The products that are listed on several lines, which keeps the shelf from being saved. By their key: the part number as the first of these lines
 * spells it.
 */
export function shelfDupes(lines: Line[] = shelf.SHELF): Map<string, string> {
  // By the product's key: the part number as the first line with it spells it.
  const spellings = new Map<string, string>()
  const twice = new Map<string, string>()
  for (const line of lines) {
    const part_no = line.part_no.trim()
    if (!part_no) continue
    const key = keyOf(part_no)
    const firstSpelling = spellings.get(key)
    if (firstSpelling === undefined) spellings.set(key, part_no)
    else twice.set(key, firstSpelling)
  }
  return twice
}

/** A line's incentives: the advisor's, the technician's, and the third one, called ALT. */
export const incTriplet = (line: Partial<Pick<ShelfLine, (typeof INC_KEYS)[number]>>): Triplet =>
  INC_KEYS.map(key => num(line[key]))
export const incSame = (one: Triplet, other: Triplet): boolean => one.every((share, i) => share === other[i])
/**
 * A line's incentives (advisor, technician, ALT) as they will be if the request is approved. One that the request doesn't change keeps its present
 * value.
 */
export const incAsked = (request: Pick<WaitingChange, 'old' | 'new'>, inForce: Triplet): Triplet =>
  inForce.map((share, i) => (request.new[i] === request.old[i] ? share : request.new[i]!))
export const incMoney = (share: number | null | undefined): string =>
  share === null || share === undefined ? '—' : `$${inCents(share)}`

/** What the catalogue calls a product. */
export const catalogueLabel = (product: Product | null): string => product?.description || product?.category || ''

/** Gives each line its present place in the order, which is what a save stores. */
export function renumber(): void {
  for (const [i, line] of shelf.SHELF.entries()) line.sort = i
}
