// How much of each part sold off one store's shelf, and how much was put on it. That is known only for the time between two counts.
import { totOf } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'

/** One part on one call. `counted`: how many units lay on the shelf; null if nobody counted them. */
export interface ShelfLine {
  id: string
  part_no: string
  counted: number | null
  ordered: number | null
  /** How many units the call put on the shelf; null if that is as many as were ordered. */
  delivered: number | null
  rn_visits: { visit_date: string; week_ending: string | null }
}

/** What sold of one part off the store's shelf, in units. `key` is the part's number. */
export interface Part {
  key: string
  sold: number
  /** How many units were put on the shelf from the first count to the last. */
  restocked: number
  /** How many spans of time the figures cover, each from one count of the part to the next. */
  spans: number
  /** What the store charges for one service with the part (0 without a price), and its revenue from all units that sold (null without a price). */
  price: number
  revenue: number | null
}

const compare = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** Sorts the lines of calls by date. */
const inOrder = (a: ShelfLine, b: ShelfLine): number =>
  compare(a.rn_visits.visit_date, b.rn_visits.visit_date) ||
  compare(a.rn_visits.week_ending ?? '', b.rn_visits.week_ending ?? '') ||
  compare(a.id, b.id)

/** How many units a call put on the shelf: as many as were delivered or, if `delivered` is null, as many as were ordered. */
const putOn = ({ delivered, ordered }: ShelfLine): number => Number(delivered ?? ordered) || 0

/** Adds up the lines of one part. */
function addUpLines(lines: ShelfLine[]): Pick<Part, 'sold' | 'restocked' | 'spans'> {
  const found = { sold: 0, restocked: 0, spans: 0 }
  /** How many units the last count found, and how many were put on the shelf since. */
  let lastCount: number | null = null
  let putOnSince = 0
  for (const line of lines.toSorted(inOrder)) {
    if (line.counted === null) {
      putOnSince += putOn(line)
      continue
    }
    const count = Number(line.counted)
    if (lastCount !== null) {
      found.sold += lastCount + putOnSince - count
      found.restocked += putOnSince
      found.spans++
    }
    lastCount = count
    putOnSince = putOn(line)
  }
  return found
}

/** What a store charges for one service with a part, and for all services that one container of the part is enough for. */
interface Price {
  service: number
  container: number
}

/** Adds up each part, the most sold first. Parts without two counts are left out. */
export function soldParts(lines: ShelfLine[], prices: ReadonlyMap<string, Price>): Part[] {
  return [...grouped(lines, ({ part_no }) => part_no)]
    .map(([key, own]) => {
      const sums = addUpLines(own)
      const price = prices.get(key)
      return {
        key,
        ...sums,
        price: price?.service ?? 0,
        revenue: price?.service ? sums.sold * price.container : null,
      }
    })
    .filter(({ spans }) => spans)
    .sort((a, b) => b.sold - a.sold)
}

/** The sums of all parts. `unpriced`: how many of them sold without a price. */
export const totals = (parts: Part[]) => ({
  sold: totOf(parts, 'sold'),
  restocked: totOf(parts, 'restocked'),
  revenue: totOf(parts, 'revenue'),
  unpriced: parts.filter(({ price, sold }) => price <= 0 && sold > 0).length,
})
