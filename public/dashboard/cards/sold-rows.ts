// What left the shelves this year, by territory and by part.
import { totOf } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'

/** What sold of one part in one territory. The database adds it up between the first count of each shelf and the last. */
export interface SoldPart {
  territory_id: string | null
  part: string
  sold: number
  /** How many units were put back on the shelves. */
  restocked: number
  /** What the stores took for the services done with the part, each at its own price. Null if no store has a price. */
  revenue: number | null
  /** On how many shelves the part was, and on how many of them it sold without a price, so without revenue. */
  shelves: number
  unpriced: number
}

/** The sums of several rows, such as all parts of one territory. */
export type SoldTotals = ReturnType<typeof soldTotals>

export const soldTotals = (rows: SoldPart[]) => ({
  shelves: totOf(rows, 'shelves'),
  sold: totOf(rows, 'sold'),
  restocked: totOf(rows, 'restocked'),
  revenue: totOf(rows, 'revenue'),
  unpriced: totOf(rows, 'unpriced'),
})

/** The parts that sold most, each summed over all territories. */
export const mostSold = (rows: SoldPart[], maxShown = 12) =>
  [...grouped(rows, ({ part }) => part)]
    .map(([part, own]) => ({ part, ...soldTotals(own) }))
    .sort((a, b) => b.sold - a.sold)
    .slice(0, maxShown)

/** By how many percent more sold than was put back on the shelves: 50%. A dash if nothing was put back. */
export const shareOf = ({ sold, restocked }: { sold: number; restocked: number }): string =>
  restocked ? `${Math.round(((sold - restocked) / restocked) * 100) + 0}%` : '—'
