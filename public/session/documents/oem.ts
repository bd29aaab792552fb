// What the manufacturer's parts are worth: their slips carry no prices, so the catalogue's in force today say it.
import { forIds, isLive, rnFetchAll, type Client, type Reading, type Row } from '../../data/index.ts'
import { sum } from '../figures.ts'

export type Price = Pick<Row<'rn_current_prices'>, 'price_list_id' | 'product_id' | 'price' | 'incentive'>

type Slip = Pick<Row<'rn_invoices'>, 'id' | 'account_id'>
type SlipLine = Pick<Row<'rn_invoice_lines'>, 'invoice_id' | 'product_id' | 'part_no' | 'description' | 'qty'>

const priceKey = (list: string | null | undefined, product: string | null | undefined): string => `${list}|${product}`

export interface Prices {
  /** The price list of each account that got a slip, if it has one. */
  oemList: Map<string, string>
  /** The prices in force today, by `priceKey`. */
  oemPrice: Map<string, Price>
  /** The price lists whose prices this login doesn't read. */
  oemHidden: ReadonlySet<string>
}

export interface SlipValue {
  qty: number
  /** At the distributor's own prices, and with the incentive on top. */
  net: number
  gross: number
  /** The lines that have no price. */
  blind: string[]
  /** They may have one all the same: this login doesn't read the account's prices. */
  isHidden: boolean
}

/** A price of nothing is a price. */
export function slipValue(
  account: string,
  lines: Pick<SlipLine, 'product_id' | 'part_no' | 'description' | 'qty'>[],
  { oemList, oemPrice, oemHidden }: Prices,
): SlipValue {
  const priced = lines.map(line => {
    const { price = null, incentive = 0 } = oemPrice.get(priceKey(oemList.get(account), line.product_id)) ?? {}
    return { ...line, price, both: price === null ? 0 : Number(price) + Number(incentive) }
  })
  return {
    qty: sum(priced.map(({ qty }) => qty)),
    net: sum(priced.map(({ qty, price }) => Number(qty) * Number(price))),
    gross: sum(priced.map(({ qty, both }) => Number(qty) * both)),
    blind: priced.flatMap(({ price, part_no, description }) =>
      price === null ? part_no || description || '(unnamed line)' : [],
    ),
    isHidden: oemHidden.has(oemList.get(account) ?? ''),
  }
}

const listsOf = (client: Client, accounts: string[]) =>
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
  )

const pricesOf = (client: Client, lists: string[], products: string[]) =>
  forIds(lists.length ? products : [], some =>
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

const unique = (ids: (string | null)[]) => [...new Set(ids.flatMap(id => id ?? []))]

/** The list of each account of a territory, and what the manufacturer bills: known before anybody knows which period is wanted. */
export const readBasis = (client: Client, territory: string) =>
  Promise.all([
    rnFetchAll(
      () =>
        client
          .from('rn_account_settings')
          .select('account_id, price_list_id, accounts!inner(id)')
          .eq('accounts.territory_id', territory)
          .not('price_list_id', 'is', null),
      'account_id',
    ),
    rnFetchAll(() => client.from('rn_products').select('id').not('oem', 'is', null)),
  ])

export type Basis = Awaited<ReturnType<typeof readBasis>>

/** The prices of what the manufacturer bills now. */
export const readAhead = (client: Client, [settings, products]: Basis) =>
  pricesOf(
    client,
    unique(settings.data.map(({ price_list_id }) => price_list_id)),
    products.data.map(({ id }) => id),
  )

/** Those of these lists that have no price at all for this login: its territories don't carry them. */
async function hiddenOf(client: Client, lists: string[]): Promise<Set<string>> {
  const answers = await Promise.all(
    lists.map(list => client.from('rn_price_list_items').select('id').eq('price_list_id', list).limit(1)),
  )
  return new Set(lists.filter((_, i) => answers[i]!.data?.length === 0))
}

/** `ahead`: what of it was asked for already. A part on a slip need not be the manufacturer's any more. */
export async function readPrices(
  client: Client,
  slips: Slip[],
  reading: Promise<Reading & { data: SlipLine[] }>,
  ahead?: { basis: Basis; prices: ReturnType<typeof readAhead> },
): Promise<Prices & { isWhole: boolean; error: Reading['error'] }> {
  const [settings, lines, known] = await Promise.all([
    ahead?.basis[0] ?? listsOf(client, unique(slips.map(({ account_id }) => account_id))),
    reading,
    ahead?.prices,
  ])
  const oemList = new Map(settings.data.map(({ account_id, price_list_id }) => [account_id, price_list_id!]))
  const onSlips = new Set(slips.map(({ id }) => id))
  const asked = new Set(known && isLive(ahead!.basis[1]) ? ahead!.basis[1].data.map(({ id }) => id) : [])
  const products = lines.data.flatMap(({ invoice_id, product_id }) =>
    onSlips.has(invoice_id) && product_id && !asked.has(product_id) ? product_id : [],
  )
  const rest = await pricesOf(client, unique([...oemList.values()]), unique(products))
  const prices = [...(known?.data ?? []), ...rest.data]
  const read = new Set(prices.map(({ price_list_id }) => price_list_id))
  const silent = unique(slips.map(({ account_id }) => oemList.get(account_id) ?? null)).filter(list => !read.has(list))
  return {
    oemList,
    oemPrice: new Map(prices.map(price => [priceKey(price.price_list_id, price.product_id), price])),
    oemHidden: await hiddenOf(client, silent),
    isWhole: isLive(settings) && isLive(rest) && (!known || isLive(known)),
    error: lines.error ?? settings.error ?? rest.error,
  }
}
