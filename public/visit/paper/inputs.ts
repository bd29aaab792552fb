// What a document's lines are made from.
import { forIds, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { keyOf } from '../catalogue.ts'
import { page, type Account, type Line } from '../state.ts'
import { loadThrowPrices, throwValueOf, valuation } from '../throw-away/prices.ts'
import type { PaperInputs, Price } from './build.ts'

type Wanted = Pick<Line, 'part_no' | 'product_id'>

export const readSettings = (account: string) =>
  client.from('rn_account_settings').select('*, rn_account_types(name)').eq('account_id', account).maybeSingle()

export async function paperInputs(account: Account, lines: Wanted[]): Promise<PaperInputs> {
  const ids = [...new Set(lines.flatMap(({ product_id }) => product_id ?? []))]
  const [prices, settings, products] = await Promise.all([
    rnFetchAll(
      () =>
        client
          .from('rn_account_pricing')
          .select('part_no, container_cost, incentive_per_container')
          .eq('account_id', account.id),
      ['account_id', 'part_no'],
    ),
    readSettings(account.id),
    forIds(ids, some =>
      rnFetchAll(() =>
        client.from('rn_products').select('id, description, oem, bill_no, special_order, kind').in('id', some),
      ),
    ),
  ])
  const priceBy = new Map<string, Price>(prices.data.map(price => [keyOf(price.part_no), price]))
  const prodBy = new Map(products.data.map(product => [product.id, product]))
  const list = settings.data?.price_list_id ?? null
  const isListed = ({ part_no, product_id }: Wanted) =>
    !!list && !!product_id && !prodBy.get(product_id)?.oem && !priceBy.has(keyOf(part_no))
  const isValued =
    !(page.THROW.has(account.id) || lines.some(isListed)) || (await withListPrices(account.id, priceBy, lines, list))
  return {
    account,
    priceBy,
    prodBy,
    st: settings.data,
    error:
      (prices.error ?? settings.error ?? products.error)?.message ??
      (isValued ? null : 'the price list did not answer'),
  }
}

/** What isn't on the shelf costs what the store's list says. Answers whether all of the list is known. */
async function withListPrices(
  account: string,
  priceBy: Map<string, Price>,
  lines: Wanted[],
  list: string | null,
): Promise<boolean> {
  await loadThrowPrices(account, list).catch(() => {})
  for (const line of lines) {
    const price = throwValueOf(line)
    const key = keyOf(line.part_no)
    if (price !== null && !priceBy.has(key))
      priceBy.set(key, { part_no: line.part_no, container_cost: price, incentive_per_container: null })
  }
  return valuation.LISTPRICE_ACC === account
}
