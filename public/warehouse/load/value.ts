// What a load is worth. A load has no customer, so its parts have the prices of the price list that most stores of its territory use.
import { forIds, rnFetchAll } from '../../data/index.ts'
import { client } from '../../page/index.ts'
import { partKey, toCents } from '../../session/index.ts'
import { $, counted, draw, html } from '../../theme/index.ts'
import { usd } from '../figures.ts'
import { page, type Load } from '../state.ts'
import type { PullLine } from './lines.ts'

/** The price list by which a load is valued. */
export interface PriceBasis {
  /** The name of the price list. */
  name: string
  /** The prices, by normalized part number. */
  byPart: Map<string, number>
}

/**
 * The id of the price list that most stores of the territory use. If several are used equally often, it is always the same one of them, because the
 * stores' settings are gone through in the order of their ids.
 */
async function chooseList(territory: string): Promise<string | null> {
  const storesAnswer = await rnFetchAll(() => client.from('accounts').select('id').eq('territory_id', territory))
  const settings = await forIds(
    storesAnswer.data.map(({ id }) => id),
    some =>
      rnFetchAll(() =>
        client
          .from('rn_account_settings')
          .select('id, price_list_id')
          .not('price_list_id', 'is', null)
          .in('account_id', some),
      ),
  )
  if (storesAnswer.error || settings.error) return null
  // How many stores use each price list, by the list's id.
  const storesByList = new Map<string, number>()
  for (const { price_list_id } of settings.data.sort((a, b) => (a.id < b.id ? -1 : 1))) {
    storesByList.set(price_list_id!, (storesByList.get(price_list_id!) ?? 0) + 1)
  }
  const most = Math.max(...storesByList.values())
  return [...storesByList].find(([, n]) => n === most)?.[0] ?? null
}

/** The prices of a load's parts. Null if they can't be read, or if no store of the territory has a price list. */
async function priceBasis({ territory_id, distributor_id }: Load, lines: PullLine[]): Promise<PriceBasis | null> {
  const listId = territory_id && (await chooseList(territory_id))
  if (!listId) return null
  // `canon`: which product each part number means.
  const [list, canon] = await Promise.all([
    client.from('rn_price_lists').select('name').eq('id', listId).maybeSingle(),
    forIds([...new Set(lines.map(({ part_no }) => partKey(part_no)))], some =>
      rnFetchAll(
        () =>
          client
            .from('rn_part_canon')
            .select('k, product_id')
            .eq('distributor_id', distributor_id)
            .eq('ambiguous', false)
            .in('k', some),
        'k',
      ),
    ),
  ])
  const productIds = [...new Set(canon.data.map(({ product_id }) => product_id!))]
  const prices = await forIds(productIds, some =>
    rnFetchAll(() =>
      client
        .from('rn_current_prices')
        .select('product_id, price')
        .eq('price_list_id', listId)
        .not('price', 'is', null)
        .in('product_id', some),
    ),
  )
  if (!list.data || canon.error || prices.error) return null
  // The prices, by the ids of the products.
  const priceOf = new Map(prices.data.map(({ product_id, price }) => [product_id, Number(price)]))
  const byPart = new Map(
    canon.data.flatMap(({ k, product_id }) =>
      priceOf.has(product_id!) ? [[k!, priceOf.get(product_id!)!] as const] : [],
    ),
  )
  return { name: list.data.name, byPart }
}

/** Reads the prices of the load's parts. The sheet is shown before that, and shows no value for the load if the prices can't be read. */
export async function loadPriceBasis(): Promise<void> {
  const { DOC, LINES } = page
  const basis = await priceBasis(DOC!, LINES)
  if (page.LINES === LINES) page.PRICEBASIS = basis
}

/** Shows what the load is worth. `pulled`: how many units of each line were pulled, in the lines' order. */
export function loadValue(pulled: number[]): void {
  const { PRICEBASIS, LINES } = page
  $('sheetValue').hidden = !PRICEBASIS?.byPart.size
  if (!PRICEBASIS?.byPart.size) return
  const { name, byPart } = PRICEBASIS
  const prices = LINES.map(({ part_no }) => byPart.get(partKey(part_no)))
  const total = pulled.reduce((sum, qty, i) => sum + qty * (prices[i] ?? 0), 0)
  const unpriced = pulled.filter((qty, i) => qty !== 0 && prices[i] === undefined).length
  draw(
    $('sheetValue'),
    html`<b>${usd(toCents(total))}</b> <span>at ${name}${unpriced > 0 && html` · <span class="gold">${counted(unpriced, 'line')} not on that list</span>`}</span>`,
  )
}
