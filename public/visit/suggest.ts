// Suggests what to order: the stock level less the count, in whole units. OEM parts are suggested in whole cases, if the store sells enough of them.
import { missingOnShelf } from '../data/index.ts'
import { tidyCount } from './figures.ts'

/** A figure of a line; null or undefined if nobody has given one. */
type Figure = number | null | undefined

/** Halves go up, also below zero: -2.5 becomes -2. */
const rounded = (n: number) => Math.round(n)

/** What the shelf lacks, in whole units; null if the part has no stock level or wasn't counted. */
export function defaultOrder(par: Figure, counted: Figure): number | null {
  const fill = missingOnShelf(par, counted)
  return fill === null ? null : Math.max(0, rounded(fill))
}

/** A past call, with what it counted of one part, and what the store got of its order (`ordered`). */
export interface PastCount {
  date: string
  counted: number | null
  ordered: number | null
}

/** How much a store sells of a part. */
export interface Demand {
  /** Units that the store sells from one call to the next, if it is called on as often as it should be. */
  perCycle: number
  /** Units that the store has sold on average from one count to the next, however long that was. */
  perCall: number
}

const dayMs = 86_400_000
const middayOf = (date: string) => new Date(`${date}T12:00:00`).getTime()

/**
 * What the store has sold between its counts; null with fewer than two of them. `past`: oldest first. What a call orders is on the shelf only after
 * that call's count, so it adds to what is there until the next one.
 */
export function demandOf(past: PastCount[], callWeeks: number | null): Demand | null {
  // The calls that have counted the part. `orderedSinceLast`: what was ordered from the count before until this one.
  const points: { date: string; counted: number; orderedSinceLast: number }[] = []
  // Units ordered since the last count.
  let carry = 0
  for (const { date, counted, ordered } of past) {
    if (counted !== null) {
      points.push({ date, counted, orderedSinceLast: carry })
      carry = 0
    }
    carry += ordered ?? 0
  }
  // Only the last four counts are used: with more, last season's sales would decide this week's order.
  const lastCounts = points.slice(-4)
  const intervals = lastCounts.length - 1
  if (intervals < 1) return null
  // Units sold between these counts.
  const sold = lastCounts
    .slice(1)
    .reduce((sum, point, i) => sum + Math.max(0, lastCounts[i]!.counted + point.orderedSinceLast - point.counted), 0)
  // Rounded, because a day has 23 or 25 hours when the clocks are changed.
  const days = Math.round((middayOf(lastCounts.at(-1)!.date) - middayOf(lastCounts[0]!.date)) / dayMs)
  if (days < 1) return null
  const weeks = days / 7
  return { perCycle: (sold / weeks) * (callWeeks ?? weeks / intervals), perCall: sold / intervals }
}

/** How much of a case a store has to sell from one call to the next: below `low`, no case is suggested; from `high` on, at least one. */
interface Bands {
  low: number
  high: number
}

/**
 * How many units of an OEM part to suggest, in whole cases. `need`: what the shelf lacks. A store that sells at least the share `high` of a case from
 * one call to the next gets at least one case. From `low` on, it gets cases only if it lacks at least half a case; below that, none.
 */
export function oemCases(need: number, size: number, demand: Demand | null, { low, high }: Bands): number {
  const cases = rounded(need / size)
  if (!demand) return cases * size
  // What the store sells from one call to the next, as a share of a case.
  const share = demand.perCycle / size
  if (share >= high) return Math.max(1, cases) * size
  return share >= low && need >= size / 2 ? Math.max(1, cases) * size : 0
}

/** Says why none of an OEM part is suggested although the shelf lacks some: how little the store sells, compared with a case. */
export function oemWords(size: number, { perCall }: Demand): string {
  const rate = Math.round(perCall * 10) / 10
  const calls = rate > 0 ? rounded(size / rate) : 0
  return `sells about ${tidyCount(rate)} a call — a case of ${size} is ${calls ? `${calls} calls of stock` : 'more than they move'}`
}

/** Rounds a typed quantity of an OEM part to whole cases, at least one. */
export const snapToCase = (qty: number, size: number | null): number =>
  size && size >= 2 && qty > 0 ? Math.max(1, rounded(qty / size)) * size : qty
