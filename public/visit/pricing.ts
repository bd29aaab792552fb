// Reads the open store's prices, and its settings for calls. `warm.ts` sends the same requests ahead, so that the device's copy can answer without
// signal.
import { isLive, NO_SIGNAL } from '../data/index.ts'
import { client } from '../page/index.ts'
import { RN_CANON_ROWS, toCents } from '../session/index.ts'
import { isOem, keyOf, loadCanon } from './catalogue.ts'
import { storesRead } from './list/load.ts'
import { readList, readShelfPrices } from './price-list.ts'
import { page, type Line } from './state.ts'

/** The id of the store whose prices are on `page`. */
let PRICES_ACC: string | null = null
/** Whether the prices on `page` are good: incomplete or outdated ones are read again. */
let isCurrent = false
/** The id of the price list of the store whose prices are on `page`; null if the store has none. */
let LIST: string | null = null
/** The name of the price list by which thrown-away goods are valued; blank if there is none. */
export let VALUED_AT = ''

/** Has the prices read again when they are needed next. */
export const forgetPrices = (): void => {
  isCurrent = false
}

/** Whether the store's prices are on `page` already, complete and up to date. */
export const isPriced = (account: string): boolean => isCurrent && PRICES_ACC === account

/** Reads a store's prices and its settings for calls. `account`: the store's id. */
export async function readPricing(account: string) {
  const [prices, settings] = await Promise.all([
    readShelfPrices(account),
    client
      .from('rn_account_settings')
      .select('is_delivery, call_frequency_weeks, price_list_id')
      .eq('account_id', account)
      .maybeSingle(),
    loadCanon(),
    storesRead,
  ])
  const isThrow = page.THROW.has(account)
  const list = isThrow ? await readList(account, settings.data?.price_list_id ?? null) : null
  return {
    account,
    prices: prices.data,
    settings: settings.data,
    /** The price list by which a throw-away account values its goods; null for other stores. */
    list,
    /** Whether the prices, the settings and the price list could all be read. */
    isWhole: !prices.error && !settings.error && (!isThrow || !!list),
    /** The prices come from the device's copy, or could not be read. */
    isOld: !isLive(prices) || (isThrow && !list),
    /** False when there was no signal and no copy on the device. */
    isAnswered: [prices, settings].every(({ error }) => error?.message !== NO_SIGNAL),
  }
}

/** The price of a unit without the incentive (`cost`), and with it (`gross`). */
const unitPrice = (cost: number, incentive: number | null = null) => ({ cost, gross: cost + Number(incentive ?? 0) })

/** Puts a store's prices onto `page`, and its settings for calls. */
export function keepPricing({
  account,
  prices,
  settings,
  list,
  isWhole,
  isOld,
}: Awaited<ReturnType<typeof readPricing>>): void {
  // Without signal, prices come from the device's copy of them. Parts that joined the shelf after it was made keep the prices that `page` has.
  const keepsOld = isOld && PRICES_ACC === account
  page.ACCT_DELIVERS = !!settings?.is_delivery
  LIST = settings?.price_list_id ?? null
  VALUED_AT = list?.name ?? (keepsOld ? VALUED_AT : '')
  page.CALL_WEEKS = Number(settings?.call_frequency_weeks) || null
  page.SUMPRICE = new Map(keepsOld ? page.SUMPRICE : [])
  for (const { id, part_no } of list ? (RN_CANON_ROWS ?? []) : []) {
    const cost = list!.prices.get(id)
    if (cost !== undefined) page.SUMPRICE.set(keyOf(part_no), unitPrice(cost))
  }
  for (const { part_no, container_cost, incentive_per_container } of prices) {
    if (container_cost !== null)
      page.SUMPRICE.set(keyOf(part_no), unitPrice(Number(container_cost), incentive_per_container))
  }
  PRICES_ACC = account
  isCurrent = isWhole
}

/** Whether a line needs a price from the store's price list. */
const isUnpriced = (line: Line): boolean => !!line.product_id && !isOem(line) && !page.SUMPRICE.has(keyOf(line.part_no))

/**
 * Reads the open store's prices unless they are on `page`, and from the price list those of ordered parts that aren't on the shelf. `toPrice`: other
 * lines that need a price.
 */
export async function loadAccountPricing(account: string, toPrice: Line[] = []): Promise<void> {
  if (!isPriced(account)) {
    const pricing = await readPricing(account)
    if (page.ACCOUNT?.id === account) keepPricing(pricing)
  }
  // Most calls order only what is on the shelf. Then `others` is empty, and the price list isn't read.
  const others = [...page.LINES.filter(({ ordered }) => ordered), ...toPrice].filter(isUnpriced)
  if (!LIST || !others.length || page.ACCOUNT?.id !== account) return
  // The map is kept here, because `page` may have another store's prices by the time of the answer.
  const { SUMPRICE } = page
  const list = await readList(account, LIST, others)
  for (const { part_no, product_id } of list ? others : []) {
    const cost = list!.prices.get(product_id!)
    SUMPRICE.set(keyOf(part_no), cost === undefined ? null : unitPrice(cost))
  }
}

type Part = Pick<Line, 'part_no'>
/** What a unit costs the store, with and without the incentive; null if there is no price. */
const priceOf = ({ part_no }: Part) => page.SUMPRICE.get(keyOf(part_no)) ?? null

/** What the store pays for a unit, with the incentive. Null for OEM parts, which the manufacturer bills, and where there is no price. */
export const eachOf = (line: Part): number | null => (isOem(line) ? null : (priceOf(line)?.gross ?? null))
/** What the store pays for a unit, without the incentive. Null for OEM parts, which the manufacturer bills, and where there is no price. */
export const netOf = (line: Part): number | null => (isOem(line) ? null : (priceOf(line)?.cost ?? null))

/** What a thrown-away unit was worth. */
export const throwValueOf = (line: Part): number | null => priceOf(line)?.cost ?? null

/** The price at which a unit would have been sold. It is recorded with lost sales. */
export function unitValueOf(line: Part): number | null {
  const price = priceOf(line)
  return price && toCents(price.gross)
}
