// What a document's lines are made from.
import { rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { keyOf } from '../catalogue.ts'
import { isThrowCall, page, type Line } from '../state.ts'
import { loadThrowPrices, throwValueOf } from '../throw-away/prices.ts'
import type { Price, Product, Settings } from './build.ts'

export interface PaperInputs {
  /** By the part's key: the price list may write a part otherwise than the shelf. */
  priceBy: Map<string, Price>
  prodBy: Map<string, Product>
  st: Settings | null
  /** Why not all of it is known: lines would go on the wrong paper, or without their price. */
  error: string | null
}

type Wanted = Pick<Line, 'part_no' | 'product_id'>

export const readSettings = (account: string) => client.from('rn_account_settings').select('*').eq('account_id', account).maybeSingle()

export async function paperInputs(lines: Wanted[]): Promise<PaperInputs> {
  const account = page.ACCOUNT!.id
  const ids = [...new Set(lines.flatMap(({ product_id }) => product_id ?? []))]
  const [prices, settings, products] = await Promise.all([
    rnFetchAll(() => client.from('rn_account_pricing').select('part_no, container_cost, incentive_per_container').eq('account_id', account), ['account_id', 'part_no']),
    readSettings(account),
    ids.length ? client.from('rn_products').select('id, description, oem, bill_no, special_order, kind').in('id', ids) : { data: [], error: null },
  ])
  const priceBy = new Map<string, Price>(prices.data.map(price => [keyOf(price.part_no), price]))
  if (isThrowCall()) await withListPrices(priceBy, lines, settings.data?.price_list_id ?? null)
  return {
    priceBy, prodBy: new Map(products.data?.map(product => [product.id, product])), st: settings.data,
    error: (prices.error ?? settings.error ?? products.error)?.message ?? null,
  }
}

/** A write-off is worth what the list says: the territory's own account has no prices of its own. */
async function withListPrices(priceBy: Map<string, Price>, lines: Wanted[], list: string | null): Promise<void> {
  await loadThrowPrices(page.ACCOUNT!.id, list)
  for (const line of lines) {
    const price = throwValueOf(line)
    const key = keyOf(line.part_no)
    if (price !== null && !priceBy.has(key)) priceBy.set(key, { part_no: line.part_no, container_cost: price, incentive_per_container: null })
  }
}
