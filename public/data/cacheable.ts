/** Tables whose reads may be answered from an older copy. */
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

/** What cards go on with as they read it last, or say themselves that they lack: no screen is incomplete for want of a newer answer. */
export const RN_STAYS = ['rn_special_orders', 'rn_special_order_turndowns', 'rn_shelf_sizes']
