// What left one shelf against what was put on it, part by part: only what lies between two counts is known.
import { totOf } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'

export interface ShelfLine {
  id: string
  part_no: string
  counted: number | null
  ordered: number | null
  delivered: number | null
  rn_visits: { visit_date: string; week_ending: string | null }
}

export interface Part {
  key: string
  sold: number
  restocked: number
  /** How many times one count followed another. */
  spans: number
  /** The store's own price for a service (0 if it has none), and the revenue from all services that sold; null without a price. */
  price: number
  revenue: number | null
}

const compare = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

const inOrder = (a: ShelfLine, b: ShelfLine): number =>
  compare(a.rn_visits.visit_date, b.rn_visits.visit_date) ||
  compare(a.rn_visits.week_ending ?? '', b.rn_visits.week_ending ?? '') ||
  compare(a.id, b.id)

/** What was put on the shelf. If less was delivered than ordered, only that counts. */
const putOn = ({ delivered, ordered }: ShelfLine): number => Number(delivered ?? ordered) || 0

function addUpLines(lines: ShelfLine[]): Pick<Part, 'sold' | 'restocked' | 'spans'> {
  const found = { sold: 0, restocked: 0, spans: 0 }
  let last: number | null = null
  let putOnSince = 0
  for (const line of lines.toSorted(inOrder)) {
    if (line.counted === null) {
      putOnSince += putOn(line)
      continue
    }
    const count = Number(line.counted)
    if (last !== null) {
      found.sold += last + putOnSince - count
      found.restocked += putOnSince
      found.spans++
    }
    last = count
    putOnSince = putOn(line)
  }
  return found
}

/** What a store asks for one service, and for all services that one container yields. */
interface Price {
  service: number
  container: number
}

/** Adds up each part, the most sold first. Parts without two counts are left out. */
export function soldParts(lines: ShelfLine[], prices: ReadonlyMap<string, Price>): Part[] {
  return [...grouped(lines, ({ part_no }) => part_no)]
    .map(([key, own]) => {
      const moved = addUpLines(own)
      const price = prices.get(key)
      return {
        key,
        ...moved,
        price: price?.service ?? 0,
        revenue: price?.service ? moved.sold * price.container : null,
      }
    })
    .filter(({ spans }) => spans)
    .sort((a, b) => b.sold - a.sold)
}

export const totals = (parts: Part[]) => ({
  sold: totOf(parts, 'sold'),
  restocked: totOf(parts, 'restocked'),
  revenue: totOf(parts, 'revenue'),
  unpriced: parts.filter(({ price, sold }) => price <= 0 && sold > 0).length,
})
