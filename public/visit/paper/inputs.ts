// Reads what documents are made from, besides the order: prices, products and the store's settings.
import { forIds, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { RN_CANON_ROWS } from '../../session/index.ts'
import { keyOf } from '../catalogue.ts'
import { readList, readShelfPrices } from '../price-list.ts'
import type { Account, Line } from '../state.ts'
import type { PaperInputs, Price, Settings } from './build.ts'

/** A part that needs a price. */
type Wanted = Pick<Line, 'part_no' | 'product_id'>

/** Reads a store's settings, with the name of its account type. `account`: the store's id. */
export const readSettings = (account: string) =>
  client.from('rn_account_settings').select('*, rn_account_types(name)').eq('account_id', account).maybeSingle()

/** Whether a store is independent. These stores are asked each time how they pay, whatever their terms are. */
export const isIndependent = (settings: Settings | null): boolean =>
  /independent/i.test(settings?.rn_account_types?.name ?? '')

/** Reads what a call's documents are made from. `lines`: those that they will bill. */
export async function paperInputs(account: Account, lines: Wanted[]): Promise<PaperInputs> {
  const ids = [...new Set(lines.flatMap(({ product_id }) => product_id ?? []))]
  const [prices, settings, products] = await Promise.all([
    readShelfPrices(account.id),
    readSettings(account.id),
    forIds(ids, some =>
      rnFetchAll(() =>
        client.from('rn_products').select('id, description, oem, bill_no, special_order, kind').in('id', some),
      ),
    ),
  ])
  // What a unit of each part costs the store, by the part's key (`keyOf`): the prices of the shelf. Those of the price list are added below.
  const priceBy = new Map<string, Price>(prices.data.map(price => [keyOf(price.part_no), price]))
  // The parts as the catalogue has them, by the product's id. The page's own copy of the catalogue has those that were not read just now: somebody
  // else may have ordered more parts on this call meanwhile.
  const prodBy = new Map([...(RN_CANON_ROWS ?? []), ...products.data].map(product => [product.id, product]))
  // Parts that aren't on the shelf have the price of the store's price list.
  const others = lines.filter(
    ({ part_no, product_id }) => product_id && !prodBy.get(product_id)?.oem && !priceBy.has(keyOf(part_no)),
  )
  const list = others.length ? await readList(account.id, settings.data?.price_list_id ?? null, others) : null
  for (const { part_no, product_id } of others) {
    const container_cost = list?.prices.get(product_id!)
    if (container_cost !== undefined)
      priceBy.set(keyOf(part_no), { part_no, container_cost, incentive_per_container: null })
  }
  return {
    account,
    priceBy,
    prodBy,
    st: settings.data,
    error:
      (prices.error ?? settings.error ?? products.error)?.message ??
      (others.length && !list ? 'the price list did not answer' : null),
  }
}
