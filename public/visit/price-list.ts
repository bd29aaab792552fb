// Reads a store's prices: those of the parts on its shelf, and for other parts its price list. A throw-away account has no shelf and mostly no list:
// what is written off is valued by the list that most stores of the territory use.
import { batches, forIds, isLive, rnFetchAll } from '../data/index.ts'
import { client } from '../page/index.ts'
import { page, type Line } from './state.ts'

/**
 * Reads the prices of the parts on a store's shelf. The sheet and the store's documents need the very same request, because only that finds the
 * device's copy without signal. `account`: the store's id.
 */
export const readShelfPrices = (account: string) =>
  rnFetchAll(
    () =>
      client
        .from('rn_account_pricing')
        .select('part_no, container_cost, incentive_per_container')
        .eq('account_id', account),
    ['account_id', 'part_no'],
  )

/** The id of the price list that most of the other stores use. Of two that are used equally, the one found first. */
async function usualList(account: string): Promise<string | null> {
  const stores = page.ACCTS.map(({ id }) => id).filter(id => id !== account && !page.THROW.has(id))
  // How many stores use each price list, by the list's id.
  const tally = new Map<string, number>()
  for (const some of batches(stores)) {
    const answer = await rnFetchAll(
      () => client.from('rn_account_settings').select('account_id, price_list_id').in('account_id', some),
      'account_id',
    )
    if (answer.error) throw new Error(answer.error.message)
    for (const { price_list_id: list } of answer.data) if (list) tally.set(list, (tally.get(list) ?? 0) + 1)
  }
  const most = Math.max(0, ...tally.values())
  return [...tally].find(([, count]) => count === most)?.[0] ?? null
}

interface PriceList {
  name: string
  /** The price of a unit, by the product's id. */
  prices: Map<string, number>
}

/** Stands for the list of a store that has none. */
const noList: PriceList = { name: '', prices: new Map() }

/**
 * Reads the store's price list; null when that fails. `ownList`: the id of the list in the store's settings. `lines`: reads only the prices of these
 * parts.
 */
export async function readList(
  account: string,
  ownList: string | null,
  lines?: Pick<Line, 'product_id'>[],
): Promise<PriceList | null> {
  // The ids of the products whose prices are read; undefined for all.
  const products = lines && [...new Set(lines.flatMap(({ product_id }) => product_id ?? []))]
  try {
    // The id of the list to read; null if there is none.
    const list = ownList ?? (page.THROW.has(account) ? await usualList(account) : null)
    if (!list) return noList
    const read = (some?: string[]) =>
      rnFetchAll(() => {
        const all = client.from('rn_current_prices').select('id, product_id, price').eq('price_list_id', list)
        return some ? all.in('product_id', some) : all
      })
    const [prices, nameRead] = await Promise.all([
      products ? forIds(products, read) : read(),
      products ? null : client.from('rn_price_lists').select('name').eq('id', list).maybeSingle(),
    ])
    if (!isLive(prices) || (nameRead && !isLive(nameRead))) return null
    const priced = prices.data.flatMap(({ product_id, price }) =>
      product_id && price !== null ? [[product_id, Number(price)] as const] : [],
    )
    return { name: nameRead?.data?.name ?? '', prices: new Map(priced) }
  } catch {
    return null
  }
}
