// The open account's shelf as it is edited: its lines, in the order that the rep walks.
import { exactPart, normPart, resolvePart } from '../../session/index.ts'
import { page, type Product, type ShelfLine } from '../state.ts'
import { inCents, num } from './pricing.ts'

/** As stored, and what the page alone knows of it. A new line has no id until it is written. */
export type Line = Partial<ShelfLine> & {
  part_no: string
  /** Somebody worded it: the catalogue's wording no longer follows the part number. */
  service_typed?: boolean
  /** The catalogue's wording that was last put in by itself. */
  _autoDesc?: string | null
  /** Its part number was last drawn as one that stands more than once. */
  _wasDupe?: boolean
}

/** All that a line states in figures. */
export const figures = [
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

export interface Request {
  id: string
  part_no: string
  old: Triplet
  new: Triplet
}

/** Advisor, technician and the third share: one pot, split three ways. */
export type Triplet = (number | null)[]
export const INC_KEYS = ['advisor_incentive', 'tech_incentive', 'alt_incentive'] as const

export const shelf = {
  /** Whose shelf it is. */
  of: '',
  SHELF: [] as Line[],
  SHELF_VIEW: 'stock' as 'stock' | 'pricing',
  /** The column whose sorting made the order that stands. */
  SHELF_SORT: null as 'part_no' | 'service_label' | 'par' | null,
  /** The incentives in force, by line, as last read or written. */
  SHELF_LIVE: new Map<string, Triplet>(),
  /** Changes of incentives that wait for approval, by their line; null when they could not be read. */
  SPIFF_PENDING: null as Map<string, Request> | null,
  /** Those of them whose figures the boxes show, or that were asked for here, by their line. Any other is somebody else's to withdraw. */
  SPIFF_SHOWN: new Map<string, Request>(),
  /** What a container costs, by the part's key. */
  COSTS: new Map<string, number>(),
  /** What the rest of the territory pays, by part number in capitals. */
  OUTLIERS: new Map<string, string>(),
}

/** What the spellings on the shelf mean, until the catalogue is read anew: a key in one line asks it of all. */
let meanings = { from: page.PRODUCT_BY, of: new Map<string, Product | null>() }

export function resolveProduct(part: string | null | undefined): Product | null {
  if (meanings.from !== page.PRODUCT_BY) meanings = { from: page.PRODUCT_BY, of: new Map() }
  const spelled = part ?? ''
  const known = meanings.of.get(spelled)
  if (known !== undefined) return known
  const product = resolvePart({ exact: page.PRODUCT_BY, loose: page.PRODUCT_LOOSE }, part)
  meanings.of.set(spelled, product)
  return product
}

/** One key for every spelling of a product; leading zeros that tell two products apart keep them apart. */
export const keyOf = (part: string | null | undefined): string =>
  exactPart(resolveProduct(part)?.part_no) || normPart(part)

/** Whether anybody has typed on a line, or read it from somewhere. */
export const saysAnything = (line: Line): boolean =>
  !!(line.part_no.trim() || line.service_label?.trim()) || figures.some(key => num(line[key]) !== null)

/** What is on the shelf by its part numbers. */
export const liveShelf = (lines: Line[] = shelf.SHELF): Line[] =>
  lines.map(line => ({ ...line, part_no: line.part_no.trim() })).filter(({ part_no }) => part_no)

/**
 * A row on file stays that of its part, whose prices and sales go by it: a line that takes the part of another one changes rows with that, once it has
 * a part of its own. Else neither could be written, because each part would still stand on the other line.
 */
export function followParts(): void {
  const rows = new Map(page.SHELVES.get(shelf.of)?.map(({ part_no, id }) => [keyOf(part_no), id]))
  const rowOf = ({ part_no }: Line) => rows.get(keyOf(part_no))
  for (const line of shelf.SHELF) {
    const row = rowOf(line)
    const other = row && row !== line.id && shelf.SHELF.find(({ id }) => id === row)
    if (other && rowOf(other) !== row) [line.id, other.id] = [other.id, line.id]
  }
}

/** Products that stand more than once, by their key, in the spelling met first: with them the shelf can't be saved. */
export function shelfDupes(lines: Line[] = shelf.SHELF): Map<string, string> {
  const first = new Map<string, string>()
  const twice = new Map<string, string>()
  for (const line of lines) {
    const part_no = line.part_no.trim()
    if (!part_no) continue
    const key = keyOf(part_no)
    const met = first.get(key)
    if (met === undefined) first.set(key, part_no)
    else twice.set(key, met)
  }
  return twice
}

export const incTriplet = (line: Partial<Pick<ShelfLine, (typeof INC_KEYS)[number]>>): Triplet =>
  INC_KEYS.map(key => num(line[key]))
export const incSame = (one: Triplet, other: Triplet): boolean => one.every((share, i) => share === other[i])
/** The shares with a request put in force: one that it leaves as it was stays as it is by now. */
export const incAsked = (request: Pick<Request, 'old' | 'new'>, inForce: Triplet): Triplet =>
  inForce.map((share, i) => (request.new[i] === request.old[i] ? share : request.new[i]!))
export const incMoney = (share: number | null | undefined): string =>
  share === null || share === undefined ? '—' : `$${inCents(share)}`

export const catalogueLabel = (product: Product | null): string => product?.description || product?.category || ''

/** Every line takes its place in the list as its number. */
export function renumber(): void {
  for (const [i, line] of shelf.SHELF.entries()) line.sort = i
}
