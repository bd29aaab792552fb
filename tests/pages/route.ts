// What a call begins with: a rep with a van, and a store with goods on its shelf that it pays by a price list.
import type { Login, TestBackend } from '../backend/kit.ts'
import { aDistributor, aRow, aStore, aTerritory, aVan, type Row } from '../backend/make.ts'

/** A part. Without a price, its manufacturer bills it, by the case. */
interface Good {
  part_no: string
  price?: number
  incentive?: number
  case_qty?: number
  special_order?: boolean
  /** How many a shelf should hold. */
  par?: number
}

interface Goods {
  price_list_id: string
  goods: (Good & { product: Row })[]
}

export async function someGoods(backend: TestBackend, distributor_id: string, given: Good[]): Promise<Goods> {
  const { id: price_list_id } = await aRow(backend, 'rn_price_lists', { distributor_id, name: 'West' })
  const goods: Goods['goods'] = []
  for (const good of given) {
    const { part_no, price, case_qty = null, special_order = false } = good
    const oem = price ? null : 'Northfield'
    const product = await aRow(backend, 'rn_products', { distributor_id, part_no, oem, case_qty, special_order })
    if (price)
      await aRow(backend, 'rn_price_list_items', {
        distributor_id,
        price_list_id,
        product_id: product.id,
        price,
        effective_from: '2026-01-01',
      })
    goods.push({ ...good, product })
  }
  return { price_list_id, goods }
}

export async function aShelf(
  backend: TestBackend,
  { id: account_id, distributor_id }: Row,
  { price_list_id, goods }: Goods,
  settings: Row = {},
): Promise<void> {
  await aRow(backend, 'rn_account_settings', { distributor_id, account_id, price_list_id, ...settings })
  for (const [sort, { part_no, product, par = null, incentive = null }] of goods.entries())
    await aRow(backend, 'rn_account_products', {
      distributor_id,
      account_id,
      product_id: product.id,
      part_no,
      par,
      sort,
      container_incentive: incentive,
    })
}

interface Route {
  distributor_id: string
  territory: Row
  van: Row
  rep: Login
  store: Row
  products: Record<string, Row>
}

/** Makes a rep with a van, and a store that has these parts on its shelf. `settings` are columns of the store's settings. */
export async function aRoute(backend: TestBackend, given: Good[], settings?: Row): Promise<Route> {
  const distributor_id = String((await aDistributor(backend)).id)
  const territory = await aTerritory(backend, distributor_id, { name: 'North' })
  const van = await aVan(backend, territory)
  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id, name: 'Rae' })
  const store = await aStore(backend, territory, { name: 'Main St. Motors' })
  const goods = await someGoods(backend, distributor_id, given)
  await aShelf(backend, store, goods, settings)
  const products = Object.fromEntries(goods.goods.map(({ part_no, product }) => [part_no, product]))
  return { distributor_id, territory, van, rep, store, products }
}
