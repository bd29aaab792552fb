// A distributor with two vans and three stores, and in most plays with a warehouse and drivers.
import { randomUUID } from 'node:crypto'
import type { Login, TestBackend } from '../../backend/kit.ts'
import { aDistributor, aGrant, aRow, aStore, aTerritory, aVan, type Row } from '../../backend/make.ts'
import { dice, luckBy } from '../dice.ts'
import { deliveryOf, inWords, layDown, settingsBy } from '../settings.ts'
import { parts, type Place, type Play } from './play.ts'

/**
 * Only the id comes from the row. The shelf starts empty, and `unitsAt` reads a part that isn't on
 * it as 0.
 */
const aPlace = ({ id }: Row, name: string, by: Login): Place => ({
  id,
  name,
  by,
  shelf: new Map(),
  uncounted: new Set(),
})

export async function aPlay(backend: TestBackend, seed: number): Promise<Play> {
  // The settings are drawn from dice of their own, so drawing more or fewer of them doesn't shift
  // the luck of the play, which starts from `seed`.
  const settings = settingsBy(dice(seed + 1))
  const { id: distributor_id } = await aDistributor(backend)
  await aRow(backend, 'rn_distributor_settings', { distributor_id, document_prefix: 'VOD', ...settings.rules })
  await aGrant(backend, distributor_id, 'fieldhand', 'invoice')
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_bulk', 'verify', 'build_stock_order')
  await aGrant(backend, distributor_id, 'distributor_admin', 'approve_special_order')
  const login = (role: string, more: Row = {}) => backend.login({ role, distributor_id, ...more })
  const keeper = await login('warehouse_manager')
  const checker = await login('warehouse_manager')
  const admin = await login('distributor_admin')
  const driver = await login('driver')

  const booked = await layDown(backend, distributor_id, settings)
  const play: Play = {
    ...luckBy(dice(seed)),
    backend,
    settings,
    distributor_id,
    keeper,
    checker,
    admin,
    driver,
    warehouse: aPlace(booked ?? { id: randomUUID() }, 'the warehouse', keeper),
    hasWarehouse: !!booked,
    vans: [],
    stores: [],
    places: [],
    products: {},
    specials: 0,
    pending: [],
    log: [inWords(settings)],
  }
  // `pull` caps each line at what lies on the shelf, so without this stock every load would come
  // out as 0. A warehouse with books starts empty instead, and fills through `receive` and
  // `orderStock`.
  if (!booked) for (const part of parts) play.warehouse.shelf.set(part, 1e6)
  await addVan(play, 'North', [false, true])
  await addVan(play, 'South', [false])
  // This has to follow both `addVan` calls, because the spread copies the vans as they are now.
  play.places = booked ? [play.warehouse, ...play.vans] : play.vans
  for (const part_no of parts) {
    const product = await aRow(backend, 'rn_products', {
      distributor_id,
      part_no,
      part_short: part_no === '0470' ? '470' : null,
      oem: part_no === 'Q' ? 'Northfield' : null,
      special_order: part_no === 'S',
    })
    // The key is the long spelling. `orderStock` turns 470 into 0470 with `partOf` before it looks
    // here, as there is no entry for 470.
    play.products[part_no] = product.id
  }
  return play
}

/** Adds a territory with its rep and van, and a store for each of `marks`: whether drivers shall bring what it orders. */
async function addVan({ backend, settings, distributor_id, vans, stores }: Play, name: string, marks: boolean[]) {
  const territory = await aTerritory(backend, distributor_id, { name })
  const rep = await backend.login({ role: 'fieldhand', distributor_id, territory_id: territory.id })
  const van = { ...aPlace(await aVan(backend, territory), name, rep), territory_id: territory.id }
  // The stores below hold this same object, so what a sale takes from `store.van` is also gone for
  // loads and transfers.
  vans.push(van)
  await aRow(backend, 'rn_territory_settings', deliveryOf(distributor_id, territory.id, settings))
  for (const isMarked of marks) {
    const { id } = await aStore(backend, territory)
    await aRow(backend, 'rn_account_settings', { distributor_id, account_id: id, is_delivery: isMarked })
    // A marked store is not driven where there are no drivers. With `hasDrivers` false, the second
    // store of North has `isMarked` true and `isDriven` false, and `sell` serves it from the van.
    stores.push({ id, van, isMarked, isDriven: isMarked && settings.hasDrivers })
  }
}
