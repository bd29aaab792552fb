// What a walk begins with: a store, parts of every kind on its shelf and on the van, and the people who work with them.
import type { Login, TestBackend } from '../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, aVan, aWarehouse, type Row } from '../backend/make.ts'

/** A `cod` store pays when it signs, drivers bring a `delivered` one its goods, and `throw` is the throw-away account. */
export const kinds = ['plain', 'cod', 'delivered', 'throw'] as const
export type Kind = (typeof kinds)[number]

/** 0470 and 470 are two spellings of one part. */
export const parts = ['A', 'B', 'OEM', 'PROMO', 'SPECIAL', 'FEW', 'MACHINE', '0470', '470'] as const
export type Part = (typeof parts)[number]

/** Price, stock on the van, and other columns of each product. */
const goods: Partial<Record<Part, { price?: number; onVan?: number } & Row>> = {
  A: { price: 20, onVan: 200 },
  B: { price: 5, onVan: 200 },
  OEM: { oem: 'Northfield', case_qty: 12 },
  PROMO: { price: 3, onVan: 200, kind: 'promo' },
  SPECIAL: { price: 7, special_order: true },
  FEW: { price: 11, onVan: 2 },
  MACHINE: { price: 100, onVan: 50, kind: 'equipment' },
  '0470': { price: 9, onVan: 200, part_short: '470' },
}

/** The store with its surroundings. */
export interface World {
  distributor_id: string
  kind: Kind
  territory: Row
  van: Row
  store: Row
  price_list_id: string
  products: Partial<Record<Part, Row>>
  rep: Login
  /** Another rep of the territory. */
  mate: Login
  admin: Login
  keeper: Login
}

/** A store of this kind, with all goods on its shelf. */
export async function aShop(
  backend: TestBackend,
  { territory, price_list_id, products }: Pick<World, 'territory' | 'price_list_id' | 'products'>,
  kind: Kind,
  name: string,
): Promise<Row> {
  const store = await aStore(backend, territory, { name })
  const { id: account_id, distributor_id } = store
  await aRow(backend, 'rn_account_settings', {
    distributor_id,
    account_id,
    account_no: '4410',
    price_list_id,
    ...(kind === 'cod' && { terms: 'COD' }),
    ...(kind === 'delivered' && { is_delivery: true }),
    ...(kind === 'throw' && { internal_kind: 'writeoff' }),
  })
  // Machines are added to the sheet by hand. A throw-away account has no shelf.
  const shelf = kind === 'throw' ? [] : parts.filter(part => part !== 'MACHINE')
  for (const [sort, part_no] of shelf.entries())
    await aRow(backend, 'rn_account_products', {
      distributor_id,
      account_id,
      product_id: products[part_no]!.id,
      part_no,
      sort,
    })
  return store
}

/** A distributor with one store of this kind. */
export async function aWorld(backend: TestBackend, kind: Kind): Promise<World> {
  const { id: distributor_id } = (await aDistributor(backend)) as { id: string }
  const make = (table: string, row: Row) => aRow(backend, table, { distributor_id, ...row })
  await make('rn_distributor_settings', {
    document_prefix: 'VOD',
    short_van_allowance: 2,
    reps_pull_own_loads: true,
    legal_name: 'Vale of Dee Supply LLC',
    address: '1 Depot Road',
    city: 'Laramie',
    state: 'WY',
    postal_code: '82070',
  })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
  await aGrant(
    backend,
    distributor_id,
    'warehouse_manager',
    'build_stock_order',
    'approve_special_order',
    'pull_orders',
  )
  const territory = await aTerritory(backend, distributor_id, { name: 'North' })
  const delivery_mode = kind === 'delivered' ? 'rep_orders' : 'none'
  await make('rn_territory_settings', { territory_id: territory.id, delivery_mode })
  const van = await aVan(backend, territory)
  await aWarehouse(backend, distributor_id)
  const { id: price_list_id } = (await make('rn_price_lists', { name: 'West' })) as { id: string }

  const products: World['products'] = {}
  for (const part_no of parts) {
    if (!goods[part_no]) continue
    const { price, onVan, ...more } = goods[part_no]
    const { id: product_id } = (products[part_no] = await make('rn_products', { part_no, ...more }))
    const effective_from = '2026-01-01'
    if (price) await make('rn_price_list_items', { price_list_id, product_id, price, effective_from })
    if (onVan) await make('rn_stock_moves', { location_id: van.id, product_id, part_no, qty: onVan, reason: 'count' })
  }
  products['470'] = products['0470']
  const store = await aShop(backend, { territory, price_list_id, products }, kind, 'Main St. Motors')

  const login = (role: string, name: string) =>
    backend.login({ role, distributor_id, name, ...(role === 'fieldhand' && { territory_id: String(territory.id) }) })
  return {
    distributor_id,
    kind,
    territory,
    van,
    store,
    price_list_id,
    products,
    rep: await login('fieldhand', 'Rae'),
    mate: await login('fieldhand', 'Moe'),
    admin: await login('distributor_admin', 'Ann'),
    keeper: await login('warehouse_manager', 'Kim'),
  }
}
