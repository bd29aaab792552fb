// The prices of products. A product can have several on one price list, each from a day on. The latest one that has begun is in force.
import type { Row } from '../data/index.ts'

/** A product's price on one list from a day on, and what a store pays its advisor and its technician for a sale. */
export type Price = Pick<
  Row<'rn_price_list_items'>,
  'id' | 'price_list_id' | 'product_id' | 'price' | 'price_source' | 'advisor_spiff' | 'tech_spiff' | 'effective_from'
>

export const priceColumns =
  'id, price_list_id, product_id, price, price_source, advisor_spiff, tech_spiff, effective_from'

/** The date of prices that were imported without one; any real date supersedes it. */
export const BASELINE_FROM = '1900-01-01'

/** A product's prices on all lists. */
type Prices = Price[] | undefined

/** A product's prices on one list, the earliest first. */
export const rowsFor = (prices: Prices, list: string): Price[] =>
  (prices ?? [])
    .filter(row => row.price_list_id === list)
    .sort((a, b) => (a.effective_from < b.effective_from ? -1 : 1))

/** The price in force on a list. */
export const currentRow = (prices: Prices, list: string, today: string): Price | undefined =>
  rowsFor(prices, list).findLast(row => row.effective_from <= today)

/** The price in force on a list; null if there is none. */
export const priceFor = (prices: Prices, list: string, today: string): number | null =>
  currentRow(prices, list, today)?.price ?? null

/** Adds price rows to their products. A row that is there already is replaced. */
export function addRows(prices: Map<string, Price[]>, rows: Price[]): void {
  for (const row of rows) {
    const others = (prices.get(row.product_id) ?? []).filter(({ id }) => id !== row.id)
    prices.set(row.product_id, [...others, row])
  }
}

const twoDecimals = new Intl.NumberFormat('en-US', {
  minimumFractionDigits: 2,
  maximumFractionDigits: 2,
  useGrouping: false,
})

export const dollars = (price: number): string => `$${twoDecimals.format(price)}`

/** A price as the text of its box; empty if there is no price. */
export const priceText = (price: number | null): string => (price === null ? '' : twoDecimals.format(price))

/** A price, and what a store pays its advisor and its technician for a sale at that price. */
export type PriceAndSpiffs = [price: number | null, advisor: number | null, technician: number | null]

/**
 * A product's price on a list from a day on, as a row for `saveRows`. If nothing was typed, a row that an earlier try may have written is deleted.
 */
export const priceRow = (
  price_list_id: string,
  { id: product_id, distributor_id }: Pick<Row<'rn_products'>, 'id' | 'distributor_id'>,
  effective_from: string,
  [price, advisor_spiff, tech_spiff]: PriceAndSpiffs,
) => ({
  key: { price_list_id, product_id, effective_from },
  now: [price, advisor_spiff, tech_spiff].every(one => one === null) ? null : { price, advisor_spiff, tech_spiff },
  known: null,
  along: { price_source: price === null ? null : 'manual' },
  rest: { distributor_id },
})
