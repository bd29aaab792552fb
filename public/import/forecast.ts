// Tells what importing a price workbook would do to the prices in force. The import itself finds out with the same functions if a price changes.
import type { Row } from '../data/index.ts'
import { toCents } from '../session/index.ts'
import type { Member, Parsed } from './workbook/read.ts'
import type { Spelled } from './workbook/spelling.ts'

/** A product's price on a list, with its spiffs and the day from which they count. */
export type InForce = Pick<
  Row<'rn_price_list_items'>,
  | 'price_list_id'
  | 'product_id'
  | 'effective_from'
  | 'price'
  | 'price_source'
  | 'advisor_spiff'
  | 'tech_spiff'
  | 'incentive'
>

/** What an import would do to the prices. */
export interface PricePlan {
  /** How many prices change, how many parts are new on a list, and how many prices stay as they are. */
  changed: number
  brandNew: number
  unchanged: number
  /** Parts that have a price now and would have none after the import, each with its list. */
  ended: string[]
  /** Parts that lose a spiff or an incentive that they have now, each with its list. */
  unpaid: string[]
  /** Why the prices on file could not be read. Parts that have a price may then count as new, and prices that end may be missing in the plan. */
  unread?: string | undefined
}

type Amount = number | string | null | undefined

/** Whether two amounts are equal, to the cent. A blank equals only another blank, and not 0. */
export function eqNum(a: Amount, b: Amount): boolean {
  const cents = (amount: Amount) =>
    amount === null || amount === undefined || amount === '' ? null : toCents(Number(amount))
  return cents(a) === cents(b)
}

/** A price with its spiffs, as it would be after the import; null for a blank. */
type MemberAfter = Record<keyof Member, number | null>

/** A product's price and spiffs on a list after the import. What the workbook doesn't say, or nobody can read, stays as it is. */
export const memberAfter = ({ advi, tech, price }: Member, inForce: InForce | undefined): MemberAfter => ({
  advi: advi === undefined ? (inForce?.advisor_spiff ?? null) : advi,
  tech: tech === undefined ? (inForce?.tech_spiff ?? null) : tech,
  price: price === undefined ? (inForce?.price ?? null) : price,
})

export const isUnchanged = ({ advi, tech, price }: MemberAfter, inForce: InForce): boolean =>
  eqNum(price, inForce.price) && eqNum(advi, inForce.advisor_spiff) && eqNum(tech, inForce.tech_spiff)

const keyOf = (list: string, product: string) => `${list} ${product}`

/** Finds the price in force of a product on a list. */
export function inForceBy(
  rows: InForce[],
): (list: string | undefined, product: string | undefined) => InForce | undefined {
  const byKey = new Map(rows.map(row => [keyOf(row.price_list_id, row.product_id), row]))
  return (list, product) => (list && product ? byKey.get(keyOf(list, product)) : undefined)
}

/**
 * Product ids by part number and by short number. If a short number is also another product's part number, it means that other product. If several
 * products have the same short number, it means the first of them.
 */
export function bySpelling(products: (Spelled & { id: string })[]): Map<string, string> {
  const ids = new Map(products.map(({ part_no, id }) => [part_no, id]))
  for (const { part_short, id } of products) {
    if (part_short && !ids.has(part_short)) ids.set(part_short, id)
  }
  return ids
}

/** What an import would do to the prices. `lists`, `products` and `prices` are those that the database has now. */
export function forecast(
  parsed: Parsed,
  lists: { id: string; name: string }[],
  products: (Spelled & { id: string })[],
  prices: InForce[],
): PricePlan {
  const plan: PricePlan = { changed: 0, brandNew: 0, unchanged: 0, ended: [], unpaid: [] }
  /** The ids of the price lists, by name. */
  const listIds = new Map(lists.map(({ name, id }) => [name, id]))
  /** The ids of the products, by part number and by short number. */
  const productIds = bySpelling(products)
  /** Finds the price in force of a product on a list. */
  const inForce = inForceBy(prices)
  for (const [name, members] of parsed.lists) {
    for (const [part, member] of members) {
      const price = inForce(listIds.get(name), productIds.get(part))
      plan[!price ? 'brandNew' : isUnchanged(memberAfter(member, price), price) ? 'unchanged' : 'changed'] += 1
      // A price on the tab "OEM Master" replaces the one on the list. So does a blank there, if it has an incentive beside it.
      const oem = parsed.withPricing ? parsed.oem.get(part) : undefined
      const replacesListPrice = oem && (oem.price !== null || typeof oem.incentive === 'number')
      /** The price after the import: null if the workbook has a blank there. */
      const next = replacesListPrice ? oem.price : member.price
      if (next === null && (price?.price ?? null) !== null) plan.ended.push(`${part} (${name})`)
      /** Each incentive as the workbook says it, and as it is now. */
      const incentives = [
        [member.advi, price?.advisor_spiff],
        [member.tech, price?.tech_spiff],
        [replacesListPrice ? oem.incentive : undefined, price?.incentive],
      ]
      if (incentives.some(([said, now]) => said === null && Number(now) > 0)) plan.unpaid.push(`${part} (${name})`)
    }
  }
  return plan
}
