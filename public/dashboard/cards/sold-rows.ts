// What left the shelves this year, by territory and by part.
import { totOf } from '../../session/index.ts'
import { grouped } from '../../theme/index.ts'

/** One part at one account, as the database reckons it between the first count and the last. */
export interface SoldPart {
  account_id: string
  part: string
  sold: number
  restocked: number
  /** The store's own service price. */
  price: number | null
  revenue: number | null
}

export interface Moved {
  parts: number
  sold: number
  restocked: number
  revenue: number
  /** Sold, but without a price, so without revenue. */
  unpriced: number
}

export const movedOf = (rows: SoldPart[]): Moved => ({
  parts: rows.length,
  sold: totOf(rows, 'sold'),
  restocked: totOf(rows, 'restocked'),
  revenue: totOf(rows, 'revenue'),
  unpriced: rows.filter(({ price, sold }) => !Number(price) && Number(sold) > 0).length,
})

/** A part that neither sold nor was restocked says nothing. */
export const measured = (rows: SoldPart[]): SoldPart[] =>
  rows.filter(({ sold, restocked }) => Number(sold) || Number(restocked))

export const mostSold = (rows: SoldPart[], most = 12) =>
  [...grouped(rows, ({ part }) => part)]
    .map(([part, own]) => ({ part, ...movedOf(own) }))
    .sort((a, b) => b.sold - a.sold)
    .slice(0, most)

/** How much more sold than was put back, against what was put back: 50%. */
export const shareOf = ({ sold, restocked }: { sold: number; restocked: number }): string =>
  restocked ? `${Math.round(((sold - restocked) / restocked) * 100) + 0}%` : '—'
