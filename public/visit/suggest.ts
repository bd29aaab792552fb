// What the sheet proposes: the stock level less the count, as whole pieces, and of OEM parts as whole cases that the store will sell.
import { fillUp } from '../data/index.ts'
import { tidyCount } from './figures.ts'

type Figure = number | null | undefined

/** Halves go up, also below nothing. */
const whole = (n: number) => Math.round(n)

export function defaultOrder(par: Figure, counted: Figure): number | null {
  const fill = fillUp(par, counted)
  return fill === null ? null : Math.max(0, whole(fill))
}

/** A past visit, with what it counted and ordered of one part. */
export interface Point {
  date: string
  counted: number | null
  ordered: number | null
}

export interface Demand {
  /** Units sold from one call to the next as the store is called on, and between two counts. */
  perCycle: number
  perCall: number
}

const day = 86_400_000
const middayOf = (date: string) => new Date(`${date}T12:00:00`).getTime()

/** What left the shelf between counted visits, oldest first. An order comes after its count, and rides on to the next one. */
export function demandOf(past: Point[], callWeeks: number | null): Demand | null {
  const points: { date: string; counted: number; between: number }[] = []
  let carry = 0
  for (const { date, counted, ordered } of past) {
    if (counted !== null) {
      points.push({ date, counted, between: carry })
      carry = 0
    }
    carry += ordered ?? 0
  }
  // A longer window would let last season's sales decide this week's.
  const used = points.slice(-4)
  const intervals = used.length - 1
  if (intervals < 1) return null
  const sold = used
    .slice(1)
    .reduce((sum, point, i) => sum + Math.max(0, used[i]!.counted + point.between - point.counted), 0)
  // Whole days, also where the clocks were changed between.
  const days = Math.round((middayOf(used.at(-1)!.date) - middayOf(used[0]!.date)) / day)
  if (days < 1) return null
  const weeks = days / 7
  return { perCycle: (sold / weeks) * (callWeeks ?? weeks / intervals), perCall: sold / intervals }
}

interface Bands {
  low: number
  high: number
}

/** Cases to propose for a need, by the share of one that the store sells from call to call. */
export function oemCases(need: number, size: number, demand: Demand | null, { low, high }: Bands): number {
  const cases = whole(need / size)
  if (!demand) return cases * size
  const share = demand.perCycle / size
  if (share >= high) return Math.max(1, cases) * size
  return share >= low && need >= size / 2 ? Math.max(1, cases) * size : 0
}

/** Says why nothing is proposed although the shelf is short. */
export function oemWords(size: number, { perCall }: Demand): string {
  const rate = Math.round(perCall * 10) / 10
  const calls = rate > 0 ? whole(size / rate) : 0
  return `sells about ${tidyCount(rate)} a call — a case of ${size} is ${calls ? `${calls} calls of stock` : 'more than they move'}`
}

/** A quantity that somebody typed of an OEM part: whole cases, at least one. */
export const snapToCase = (qty: number, size: number | null): number =>
  size && size >= 2 && qty > 0 ? Math.max(1, whole(qty / size)) * size : qty
