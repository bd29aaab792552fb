// What the manufacturer's parts are worth: their slips carry no prices, so the catalogue's in force today say it.
import { forIds, isLive, rnFetchAll, type Client, type Reading } from '../../data/index.ts'
import type { Doc, DocLine, Price } from './reading.ts'

export const priceKey = (list: string | null | undefined, product: string | null | undefined): string =>
  `${list}|${product}`

interface Prices {
  /** The price list of each account that got a slip, if it has one. */
  oemList: Map<string, string>
  oemPrice: Map<string, Price>
  isWhole: boolean
}

export async function readPrices(
  client: Client,
  slips: Doc[],
  reading: Promise<Reading & { data: DocLine[] }>,
): Promise<Prices> {
  const accounts = [...new Set(slips.map(({ account_id }) => account_id))]
  const [settings, lines] = await Promise.all([
    forIds(accounts, some =>
      rnFetchAll(
        () =>
          client
            .from('rn_account_settings')
            .select('account_id, price_list_id')
            .in('account_id', some)
            .not('price_list_id', 'is', null),
        'account_id',
      ),
    ),
    reading,
  ])
  const oemList = new Map(settings.data.map(({ account_id, price_list_id }) => [account_id, price_list_id!]))
  const lists = [...new Set(oemList.values())]
  const onSlips = new Set(slips.map(({ id }) => id))
  const products = new Set(
    lines.data.flatMap(({ invoice_id, product_id }) => (onSlips.has(invoice_id) && product_id) || []),
  )
  const prices = await forIds(lists.length ? [...products] : [], some =>
    rnFetchAll(
      () =>
        client
          .from('rn_current_prices')
          .select('price_list_id, product_id, price, incentive')
          .in('price_list_id', lists)
          .in('product_id', some),
      ['price_list_id', 'product_id'],
    ),
  )
  return {
    oemList,
    oemPrice: new Map(prices.data.map(price => [priceKey(price.price_list_id, price.product_id), price])),
    isWhole: isLive(settings) && isLive(prices),
  }
}
