/** Tables whose answers the device keeps, to read them from there when nothing else answers. */
export const RN_CACHEABLE = [
  'accounts',
  'profiles',
  'territories',
  'rn_territory_settings',
  'rn_distributor_settings',
  'rn_account_settings',
  'rn_products',
  'rn_account_products',
  'rn_account_pricing',
  'rn_waiting_money',
  'rn_visits',
  'rn_recent_visits',
  'rn_retired_in_progress',
  'rn_visit_lines',
  'rn_stock_locations',
  'rn_stock_on_hand',
  'rn_van_seals',
  'distributors',
]

/**
 * Tables that screens read, but that the device keeps no copy of. When such a read fails without signal, the status bar doesn't say that some of the
 * screen could not load: the cards keep what they read last, or say themselves what is missing.
 */
export const RN_OPTIONAL_READS = ['rn_special_orders', 'rn_special_order_turndowns', 'rn_shelf_sizes']
