// Random settings of a distributor, other ones for each play. Faults would hide in any that no play has.
import type { TestBackend } from '../backend/kit.ts'
import { aGrant, aWarehouse, type Row } from '../backend/make.ts'

export interface Settings {
  /** Whether there are books of its stock: yes, never, or not any more. */
  warehouse: 'kept' | 'none' | 'off'
  hasDrivers: boolean
  /** Reps may pull deliveries in the warehouse and bring them, as drivers do. */
  repsDeliver: boolean
  /** Columns of `rn_distributor_settings`. */
  rules: Row
}

export function settingsBy(throws: () => number): Settings {
  const oneOf = <T>(...list: T[]): T => list[Math.floor(throws() * list.length)]!
  return {
    warehouse: oneOf('kept', 'kept', 'kept', 'none', 'off'),
    hasDrivers: oneOf(true, true, true, false),
    repsDeliver: oneOf(false, false, true),
    rules: {
      allow_negative_stock: oneOf(true, false),
      short_van_allowance: oneOf(0, 2),
      load_posts_on_verify: oneOf(true, false),
      drivers_see_prices: oneOf(true, false),
      special_order_turn_down: oneOf('approval', 'rep'),
      spiff_approval: oneOf(true, false),
      week_ends_on: oneOf(5, 5, 6, 0),
    },
  }
}

/** Grants what the settings allow, and makes the warehouse. Answers the warehouse; null where there are no books of it. The caller writes `rules`. */
export async function layDown(backend: TestBackend, distributor_id: string, settings: Settings): Promise<Row | null> {
  await aGrant(backend, distributor_id, 'driver', 'deliver')
  await aGrant(backend, distributor_id, 'warehouse_manager', 'pull_orders')
  if (settings.repsDeliver) await aGrant(backend, distributor_id, 'fieldhand', 'pull_orders', 'deliver')
  if (settings.warehouse === 'none') return null
  const warehouse = await aWarehouse(backend, distributor_id)
  if (settings.warehouse === 'kept') return warehouse
  await backend.sql('update rn_stock_locations set active = false where id = $1', [warehouse.id])
  return null
}

/** A row of `rn_territory_settings`: whether drivers bring what stores order. */
export const deliveryOf = (distributor_id: string, territory_id: string, { hasDrivers }: Settings): Row => ({
  distributor_id,
  territory_id,
  delivery_mode: hasDrivers ? 'rep_orders' : 'none',
})

export const inWords = ({ rules, ...rest }: Settings): string => JSON.stringify({ ...rest, ...rules })
