// Finds out from the headings of a price list what each of its columns holds.
import { textIn, type Cell } from '../../session/index.ts'
import { monthOf } from '../../workbook-reader/runsheet/dates.ts'

/** What a heading means. The first pattern that matches it counts. */
export const HDR = {
  part_no: /^((proper )?part number|part no\.?|item|sku|product sku)$/i,
  part_short: /^part #$/i,
  /** What a kit contains. */
  contains: /^(contains|desc)$/i,
  description: /^description$/i,
  category: /^(category|type)$/i,
  size: /^size$/i,
  size_oz: /^(size in ounce|item oz)$/i,
  treat: /^treat in gallons$/i,
  case_qty: /^(case( (qty|quantity|count))?|qty\s*\/\s*case|units per case)$/i,
  /** The spiff of service advisors. `tech`: that of technicians. */
  advi: /^advi/i,
  tech: /^tech/i,
  price: /^(current|cost|price)$/i,
  /** The cost without the spiffs. `price_inv`: the cost with them. `price_plain`: a cost with its year, such as "2027 Cost". */
  price_net: /^part cost less incentive$/i,
  price_inv: /^(\d{4}\s+)?part cost on invoice$/i,
  price_plain: /^([a-z]{3}\s+)?\d{4}\s+(part\s+)?cost$/i,
}

/** Headings such as "Part No": their column may hold a dealer's own numbers, and counts only where no other heading names the part. */
const DEALER_PART = /^part n/i

/** Marks a matrix: a tab priced for one group of dealers, laid out in its own way. */
export const SKU_HDR = /^(product )?sku$/i

/** What a column may hold: one of the names in `HDR`. */
export type Key = keyof typeof HDR

/** The headings of prices. Where a tab has several, the first one of this list counts. */
export const priceKeys: Key[] = ['price', 'price_net', 'price_inv', 'price_plain']

/** All headings of prices count as `price`. */
export const columnKind = (key: Key): Key => (priceKeys.includes(key) ? 'price' : key)

/** The headings, as many as the widest row has cells, and where the rows below them begin. */
export function headingsOf(rows: Cell[][]): { headings: string[]; from: number } {
  /** The place of the row with the headings, counted from 0. */
  const at = Math.max(
    0,
    rows.slice(0, 6).findIndex(row => row.some(cell => HDR.part_no.test(textIn(cell)))),
  )
  const width = rows.reduce((widest, row) => Math.max(widest, row.length), 0)
  return { headings: Array.from({ length: width }, (_, i) => textIn(rows[at]?.[i])), from: at + 1 }
}

/** What a heading means, as a name of `HDR`; undefined for an unknown heading. */
export const keyOf = (heading: string): Key | undefined =>
  (Object.keys(HDR) as Key[]).find(name => HDR[name].test(heading))

/** Whether a cell is a heading such as "Part #", and no part number. */
export const isPartHeading = (text: string): boolean =>
  /^((proper )?part|product|item|sku)s?( ?(#|no\.?|numbers?|code|sku))?$/i.test(text)

/** The headings of columns that hold figures. */
const figureKeys = new Set<Key | undefined>(['price', 'case_qty', 'advi', 'tech', 'size_oz', 'treat'])

/** What a heading means; undefined for an unknown heading. All headings of prices count as `price`. */
const kindOf = (heading: string): Key | undefined => {
  const key = keyOf(heading)
  return key && columnKind(key)
}

/**
 * A tab may have several tables below each other. Answers the headings from this row on, or null if the row holds no headings: these have to name the
 * part and something else. Columns that the row doesn't name keep their heading of the first table. Unknown words count as headings only in a column
 * whose `current` heading is one for figures: elsewhere they may be a title.
 */
export function headingsFrom(row: Cell[], first: string[], current: string[]): string[] | null {
  /** Whether the row has a heading such as "Part #" in the column of the part numbers. `before`: the heading above. */
  const isPart = (before: string, i: number) => HDR.part_no.test(before) && isPartHeading(textIn(row[i]))
  /** The texts in the row. If the row has another heading over the part numbers, that of the table above is kept. */
  const texts = current.map((before, i) => (isPart(before, i) ? before : textIn(row[i])))
  /** What the row's texts mean as headings. */
  const named = new Set(texts.map(kindOf))
  /** Whether there are words where the table above has a heading for figures. */
  const isRenamed = current.some((before, i) => figureKeys.has(kindOf(before)) && /\p{L}/u.test(texts[i]!))
  /** Whether the row holds headings. */
  const isHead = named.has('part_no') && (texts.filter(keyOf).length > 1 || (isRenamed && current.some(isPart)))
  // Whether a heading of the first table is over another column in this table. A price that is over a column of prices in both tables hasn't moved:
  // the prices of several years may be side by side.
  const isMoved = (heading: string) =>
    !!keyOf(heading) &&
    texts.some((text, i) => kindOf(text) === kindOf(heading) && kindOf(first[i]!) !== kindOf(heading))
  return isHead ? first.map((before, i) => texts[i] || (isMoved(before) ? '' : before)) : null
}

/** What the columns of a tab hold. */
export interface Columns {
  /** The place of each column, by what it holds. Places are counted from 0. */
  at: Map<Key, number>
  /** `read`: the heading of the column that the price is read from; null if there is none. `others`: other headings that sound like a price. */
  price: { read: string | null; others: string[] } | null
  /** The columns with the prices of earlier years, the latest first. */
  earlier: number[]
  /** A second column of part numbers, for rows where the first one is blank. */
  alternate: number | undefined
}

/** The month from which the prices in a column count: "2027 Cost" and "Jul 2027 Cost" tell it. Not a number for other headings. */
function monthIn(heading: string): number {
  const [, word = '', year] = /^([a-z]{3})?\s*(\d{4})/i.exec(heading) ?? []
  return Number(year) * 12 + Math.max(1, monthOf(word))
}

/**
 * Whether this column of prices counts in place of the one `before`. The prices of several years may be side by side, even next year's. Of all that
 * are in force on `day`, the latest count.
 */
function countsInstead(heading: string, before: string, day: string): boolean {
  const [month, other] = [monthIn(heading), monthIn(before)]
  /** The month of `day`, counted as `monthIn` does. */
  const now = Number(day.slice(0, 4)) * 12 + Number(day.slice(5, 7))
  return month > other ? month <= now : month < other && other > now
}

/** Finds what each column holds. `priceFrom`: the day from which prices count; null if no prices are read. */
export function columnsOf(headings: string[], priceFrom: string | null): Columns {
  /** The place of each column, by what it holds. */
  const at = new Map<Key, number>()
  /** The place of a second column of part numbers; undefined if there is none. */
  let alternate: number | undefined
  /** Whether a heading names the parts for certain, and not a dealer's own numbers. */
  const isNamed = headings.some(heading => HDR.part_no.test(heading) && !DEALER_PART.test(heading))
  for (const [i, heading] of headings.entries()) {
    const key = keyOf(heading) ?? (heading === '' && i > 0 ? 'description' : undefined)
    if (!key || (priceKeys.includes(key) && priceFrom === null)) continue
    if (isNamed && DEALER_PART.test(heading)) continue
    const before = headings[at.get(key) ?? -1]
    if (before === undefined || (priceKeys.includes(key) && countsInstead(heading, before, priceFrom!))) at.set(key, i)
    else if (key === 'part_no') alternate ??= i
  }
  /** The place of the column that the price is read from; undefined if there is none. */
  const column = at.get(priceKeys.find(key => at.has(key)) ?? 'price')
  /** Other headings that sound like a price. */
  const others = headings.filter((heading, i) => i !== column && /\b(price|cost|current)\b/i.test(heading))
  /** The heading of the column that the price is read from; null if there is none. */
  const read = column === undefined ? null : headings[column]!
  const month = (i: number) => monthIn(headings[i]!)
  /** The columns with the prices of earlier years, the latest first. */
  const earlier = [...headings.keys()]
    .filter(i => column !== undefined && month(i) < month(column) && keyOf(headings[i]!) === keyOf(read!))
    .sort((a, b) => month(b) - month(a))
  return { at, alternate, price: read === null && !others.length ? null : { read, others }, earlier }
}
