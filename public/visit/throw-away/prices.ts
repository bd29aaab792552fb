// What a part costs that has no price on the store's shelf: what the store's list says. The territory's own account has neither: what is written off is
// valued from the list that most of its stores use.
import { isLive, lots, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { assign } from '../../theme/index.ts'
import { page, type Line } from '../state.ts'

export const valuation = {
  /** List prices by product. */
  LISTPRICE: new Map<string, number>(),
  LISTPRICE_ACC: null as string | null,
  LISTPRICE_NAME: '',
}

/** The list that most of the other stores point at; of two the one met first. */
async function usualList(account: string): Promise<string | null> {
  const stores = page.ACCTS.map(({ id }) => id).filter(id => id !== account && !page.THROW.has(id))
  const tally = new Map<string, number>()
  for (const some of lots(stores)) {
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

/** Kept for the account only when all of it was answered: without signal there are no prices, and they come with the next opening. */
export async function loadThrowPrices(account: string, ownList: string | null): Promise<void> {
  if (valuation.LISTPRICE_ACC === account) return
  assign(valuation, { LISTPRICE: new Map(), LISTPRICE_NAME: '', LISTPRICE_ACC: null })
  const list = ownList ?? (page.THROW.has(account) ? await usualList(account) : null)
  // Another store's list may be on its way, too: none is written into the other.
  const LISTPRICE = new Map<string, number>()
  let LISTPRICE_NAME = ''
  let isWhole = true
  if (list) {
    const [prices, named] = await Promise.all([
      rnFetchAll(() => client.from('rn_current_prices').select('id, product_id, price').eq('price_list_id', list)),
      client.from('rn_price_lists').select('name').eq('id', list).maybeSingle(),
    ])
    for (const { product_id, price } of prices.data)
      if (product_id && price !== null) LISTPRICE.set(product_id, Number(price))
    LISTPRICE_NAME = named.data?.name ?? ''
    isWhole = isLive(prices) && isLive(named)
  }
  assign(valuation, { LISTPRICE, LISTPRICE_NAME, LISTPRICE_ACC: isWhole ? account : null })
}

export const throwValueOf = ({ product_id }: Pick<Line, 'product_id'>): number | null =>
  valuation.LISTPRICE.get(product_id ?? '') ?? null
