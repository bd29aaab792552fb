// Tells what importing a price workbook would do to the prices in force. The import itself finds out with the same functions if a price changes.
import type { Row } from '../data/index.ts'
import { toCents } from '../session/index.ts'
import { grouped } from '../theme/index.ts'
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
  /**
   * Prices of the workbook that take effect earlier than the import says, because they are on file with an earlier date, which is still to come.
   * `day`: that date. `isFirst`: whether the part has no price until then.
   */
  early: { day: string; isFirst: boolean }[]
  /** Prices of the workbook that another price on file follows, each with its list. `day`: from when that one counts, which may be a day gone by. */
  followed: { day: string; part: string }[]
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

/** Whether a price and its spiffs are the same after the import. Without a price on file, that is so if the import brings none. */
export const isUnchanged = ({ advi, tech, price }: MemberAfter, inForce: InForce | undefined): boolean =>
  eqNum(price, inForce?.price) && eqNum(advi, inForce?.advisor_spiff) && eqNum(tech, inForce?.tech_spiff)

/** Whether a price on file is the workbook's. What the workbook doesn't say makes no difference. */
const isAsSaid = (member: Member, price: InForce | undefined) => isUnchanged(memberAfter(member, price), price)

const keyOf = (list: string | undefined, product: string | undefined) => `${list} ${product}`

/** Finds the price in force of a product on a list. If `rows` has several of them, that is the last one. */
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

/**
 * When a price of the workbook takes effect, if that is after today and before the import's own date (`from`); undefined otherwise. `prices`: those on
 * file of this product on this list, the earliest first.
 */
function earlyPrice(
  member: Member,
  prices: InForce[],
  today: string,
  from: string,
): PricePlan['early'][number] | undefined {
  const at = prices.findIndex(
    (price, i) =>
      price.effective_from > today &&
      price.effective_from < from &&
      isAsSaid(member, price) &&
      !isAsSaid(member, prices[i - 1]),
  )
  return at < 0 ? undefined : { day: prices[at]!.effective_from, isFirst: (prices[at - 1]?.price ?? null) === null }
}

/**
 * What an import would do to the prices. `lists` and `products` are those that the database has now. `prices`: what it has from today on, or from the
 * day on which the import begins if that is earlier, the earliest first.
 */
export function forecast(
  parsed: Parsed,
  lists: { id: string; name: string }[],
  products: (Spelled & { id: string })[],
  prices: InForce[],
  today: string,
): PricePlan {
  const plan: PricePlan = { changed: 0, brandNew: 0, unchanged: 0, ended: [], unpaid: [], early: [], followed: [] }
  /** The day on which the import begins. */
  const from = parsed.withPricing ? parsed.priceFrom : today
  /** The ids of the price lists, by name. */
  const listIds = new Map(lists.map(({ name, id }) => [name, id]))
  /** The ids of the products, by part number: short numbers were replaced when the workbook was read. */
  const productIds = new Map(products.map(({ part_no, id }) => [part_no, id]))
  /** The prices of each product on each list. */
  const onFile = grouped(prices, row => keyOf(row.price_list_id, row.product_id))
  for (const [name, members] of parsed.lists) {
    for (const [part, member] of members) {
      const ownPrices = onFile.get(keyOf(listIds.get(name), productIds.get(part))) ?? []
      /** The price in force on that day. */
      const price = ownPrices.findLast(({ effective_from }) => effective_from <= from)
      plan[!price ? 'brandNew' : isAsSaid(member, price) ? 'unchanged' : 'changed'] += 1
      // A price on the tab "OEM Master" replaces the one on the list. So does a blank there, if it has an incentive beside it.
      const oem = parsed.withPricing ? parsed.oem.get(part) : undefined
      const replacesListPrice = oem && (oem.price !== null || typeof oem.incentive === 'number')
      /** The price after the import: null if the workbook has a blank there. */
      const next = replacesListPrice ? oem.price : member.price
      const said = { ...member, price: next }
      const early = earlyPrice(said, ownPrices, today, parsed.priceFrom)
      if (early) plan.early.push(early)
      const follower = ownPrices.find(row => row.effective_from > from && !isAsSaid(said, row))
      if (follower && parsed.withPricing && !isAsSaid(said, price))
        plan.followed.push({ day: follower.effective_from, part: `${part} (${name})` })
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
