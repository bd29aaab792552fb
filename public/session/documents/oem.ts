// What OEM slips are worth. They carry no prices, so their parts are priced by the store's price list, as it was on the day of the slip.
import { forIds, isLive, rnFetchAll, type Client, type ReadResult, type Row } from '../../data/index.ts'
import { grouped } from '../../theme/index.ts'
import { sum } from '../figures.ts'

/** What a part costs on a price list from one day on (`effective_from`). */
export type Price = Pick<
  Row<'rn_dated_prices'>,
  'price_list_id' | 'product_id' | 'price' | 'incentive' | 'effective_from'
>

/** An OEM slip. */
type Slip = Pick<Row<'rn_invoices'>, 'id' | 'account_id' | 'doc_date'>
/** A line of an OEM slip. */
type SlipLine = Pick<Row<'rn_invoice_lines'>, 'invoice_id' | 'product_id' | 'part_no' | 'description' | 'qty'>

/** The key under which `oemPrice` has a part: the ids of the price list and of the product. */
const priceKey = (list: string | null | undefined, product: string | null | undefined): string => `${list}|${product}`

/** The price lists and prices by which OEM slips are valued. */
export interface Prices {
  /** The price list of each account that got an OEM slip, if it has one. */
  oemList: Map<string, string>
  /** The prices that each part has had on a price list, the earliest first, by the ids of both (`priceKey`). */
  oemPrice: Map<string, readonly Price[]>
  /** The price lists whose prices this login can't read. */
  oemHidden: ReadonlySet<string>
}

/** What an OEM slip is worth. */
export interface SlipValue {
  /** How many pieces the slip has. */
  qty: number
  /** What the slip's parts cost by the price list; `gross` has the incentive on top. */
  net: number
  gross: number
  /** The part numbers of the lines without a price; the description of a line that has no part number. */
  blind: string[]
  /** Whether parts without a price may have one after all, because this login can't read the account's prices. */
  isHidden: boolean
}

/** The price of a part on that day. If the part had none yet, the first price that it got later counts. */
function priceOn(day: string, prices: readonly Price[] = []): Partial<Price> {
  /** The price that was in force on that day. */
  const then = prices.findLast(({ effective_from }) => effective_from <= day)
  if (then && then.price !== null) return then
  return prices.find(({ effective_from, price }) => effective_from > day && price !== null) ?? {}
}

/** What an OEM slip is worth. A part that costs 0 on the price list doesn't count as one without a price. */
export function slipValue(
  { account_id: account, doc_date }: Pick<Slip, 'account_id' | 'doc_date'>,
  lines: Pick<SlipLine, 'product_id' | 'part_no' | 'description' | 'qty'>[],
  { oemList, oemPrice, oemHidden }: Prices,
): SlipValue {
  /** The lines with their prices. `both`: the price and the incentive together. */
  const priced = lines.map(line => {
    const prices = oemPrice.get(priceKey(oemList.get(account), line.product_id))
    const { price = null, incentive = 0 } = priceOn(doc_date, prices)
    return { ...line, price, both: price === null ? 0 : Number(price) + Number(incentive) }
  })
  return {
    qty: sum(priced.map(({ qty }) => qty)),
    net: sum(priced.map(({ qty, price }) => Number(qty) * Number(price))),
    gross: sum(priced.map(({ qty, both: withIncentive }) => Number(qty) * withIncentive)),
    blind: priced.flatMap(({ price, part_no, description }) =>
      price === null ? part_no || description || '(unnamed line)' : [],
    ),
    isHidden: oemHidden.has(oemList.get(account) ?? ''),
  }
}

/** Reads which price list each of these accounts has. */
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

/** The prices of these products that were in force on this day or later. */
const pricesOf = (client: Client, lists: string[], products: string[], since: string) =>
  forIds(lists.length ? products : [], some =>
    rnFetchAll(
      () =>
        client
          .from('rn_dated_prices')
          .select('price_list_id, product_id, price, incentive, effective_from')
          .in('price_list_id', lists)
          .in('product_id', some)
          .or(`until.is.null,until.gt.${since}`),
      ['price_list_id', 'product_id', 'effective_from'],
    ),
  )

const unique = (ids: (string | null)[]) => [...new Set(ids.flatMap(id => id ?? []))]

/** Puts together the price lists and prices by which OEM slips are valued. `prices` have to be sorted, the earliest first. */
export const priceTable = (
  lists: { account_id: string; price_list_id: string | null }[],
  prices: Price[],
  hidden: Iterable<string>,
): Prices => ({
  oemList: new Map(lists.map(({ account_id, price_list_id }) => [account_id, price_list_id!])),
  oemPrice: grouped(prices, price => priceKey(price.price_list_id, price.product_id)),
  oemHidden: new Set(hidden),
})

/** The price lists on which this login finds no price at all, because its territories don't use them. */
async function hiddenOf(client: Client, lists: string[]): Promise<Set<string>> {
  const answers = await Promise.all(
    lists.map(list => client.from('rn_price_list_items').select('id').eq('price_list_id', list).limit(1)),
  )
  return new Set(lists.filter((_, i) => answers[i]!.data?.length === 0))
}

/**
 * Reads the price lists and prices by which these OEM slips are valued. `lists`: the price list of each account, if the caller has read them.
 * `isWhole`: whether both come from the database, and not from the device's copies.
 */
export async function readPrices(
  client: Client,
  slips: Slip[],
  readingLines: Promise<ReadResult & { data: SlipLine[] }>,
  lists?: ReadResult & { data: { account_id: string; price_list_id: string | null }[] },
): Promise<Prices & { isWhole: boolean; error: ReadResult['error'] }> {
  /** The price list of each account, and the slips' lines. */
  const [settings, lines] = await Promise.all([
    lists ?? listsOf(client, unique(slips.map(({ account_id }) => account_id))),
    readingLines,
  ])
  /** The ids of these slips: the lines that are being read may also belong to other slips. */
  const onSlips = new Set(slips.map(({ id }) => id))
  const firstDay = slips.map(({ doc_date }) => doc_date).sort()[0] ?? ''
  /** The ids of the parts on these slips. */
  const products = lines.data.flatMap(({ invoice_id, product_id }) =>
    onSlips.has(invoice_id) && product_id ? product_id : [],
  )
  /** The price list of each account, by the account's id. */
  const listOf = new Map(settings.data.map(({ account_id, price_list_id }) => [account_id, price_list_id]))
  /** The parts' prices, each with the day from which it counts. */
  const dated = await pricesOf(client, unique([...listOf.values()]), unique(products), firstDay)
  const prices = dated.data.sort((a, b) => (a.effective_from < b.effective_from ? -1 : 1))
  const listsWithPrices = new Set(prices.map(({ price_list_id }) => price_list_id))
  const listsWithoutPrices = unique(slips.map(({ account_id }) => listOf.get(account_id) ?? null)).filter(
    list => !listsWithPrices.has(list),
  )
  return {
    ...priceTable(settings.data, prices, await hiddenOf(client, listsWithoutPrices)),
    isWhole: isLive(settings) && isLive(dated),
    error: lines.error ?? settings.error ?? dated.error,
  }
}
