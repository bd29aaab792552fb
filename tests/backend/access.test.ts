// Who may do what with which rows: every role on every table and view, at home, at a neighbour's and at another distributor's.
import { randomUUID } from 'node:crypto'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { testBackend, type Login, type TestBackend } from './kit.ts'
import { aDistributor, aRow, aStore, aTerritory, aWarehouse } from './make.ts'

type Row = Record<string, any> // oxlint-disable-line typescript/no-explicit-any

interface Place {
  distributor_id: string
  territory_id: string
  account_id: string
  warehouse: string
  /** A login of the store. */
  clerk: string
  nth: number
  /** The row that this place has for each of `lines`, by the line's `on`. */
  rows: Record<string, Row>
}

interface Line {
  /** A table or view and, where it has several lines, which of its rows. */
  on: string
  /**
   * What each kind of login may do, in this order: admin roles, sales manager, fieldhand, warehouse manager, driver, store roles. A table has four
   * signs for each of them: read, insert, update and delete. A view has one: read. `*`: every row of the distributor. `o`: the rows in reach. `h`:
   * the rows of the home store, the only store that a store login writes to.
   */
  may: string
  /** What a row holds, besides its distributor, when `me` adds it. */
  row?: (place: Place, me: { id: string }) => Row
  /** The row that somebody tries to add, if it is another one than `row` makes. */
  adding?: (place: Place) => Row
  change?: (place: Place, me: { id: string }) => Row
  /** For a row that the database makes by itself: the column and the value by which it is found. */
  by?: [column: string, value: (place: Place) => string]
}

const day = '2026-03-02'
const later = '2026-03-09'
const store = ({ account_id }: Place) => ({ account_id })
const territory = ({ territory_id }: Place) => ({ territory_id })
const van = ({ rows }: Place) => ({ location_id: rows.rn_stock_locations!.id })
const document =
  (kind: string) =>
  ({ rows }: Place) =>
    rows[`rn_invoices ${kind}`]!.id
const everybody = '**** *--- *--- *--- *--- *---'
const workers = '**** oooo oooo ---- ---- ----'
const asked = '**-* oo-- oo-- ---- ---- ----'

const lines: Line[] = [
  {
    on: 'distributors',
    may: '*--- *--- *--- *--- *--- *---',
    by: ['id', p => p.distributor_id],
    adding: () => ({ name: 'X' }),
    change: () => ({ name: 'X' }),
  },
  { on: 'territories', may: everybody, row: () => ({ name: randomUUID() }), change: () => ({ name: randomUUID() }) },
  {
    on: 'profiles',
    may: '*-*- *--- o--- ---- ---- ----',
    by: ['id', p => p.clerk],
    change: () => ({ territory_id: null }),
    adding: () => ({ id: randomUUID(), email: 'x@example.com', role: 'parts' }),
  },
  {
    on: 'account_groups',
    may: '**-- *--- ---- ---- ---- ----',
    row: () => ({ name: randomUUID() }),
    change: () => ({ name: 'X' }),
  },
  {
    on: 'role_assignments',
    may: '**-* *o-o oo-o ---- ---- ----',
    change: () => ({ person_name: 'X' }),
    row: p => ({ person_id: p.clerk, role: 'advisor', scope_kind: 'group', scope_id: p.rows.account_groups!.id }),
  },
  {
    on: 'rn_role_capabilities',
    may: '**-* *--- ---- ---- ---- ----',
    change: () => ({ role: 'driver' }),
    row: p => ({
      role: 'driver',
      capability: ['set_quotas', 'approve_time_off', 'approve_new_account', 'verify'][p.nth],
    }),
  },
  {
    on: 'role_capabilities',
    may: '**-* *--- ---- ---- ---- ----',
    change: () => ({ role: 'driver' }),
    row: p => ({ role: ['driver', 'warehouse_manager', 'fieldhand', 'driver'][p.nth], capability: 'manage_users' }),
  },

  {
    on: 'rn_distributor_settings',
    may: '***- *--- *--- *--- *--- ----',
    by: ['distributor_id', p => p.distributor_id],
    adding: () => ({}),
    change: () => ({ phone: '1' }),
  },
  { on: 'rn_letterhead', may: '* * * * * -', by: ['distributor_id', p => p.distributor_id] },
  {
    on: 'rn_territory_settings',
    may: '**** *oo- *oo- *--- *--- ----',
    row: territory,
    change: () => ({ van_no: '7' }),
  },
  {
    on: 'rn_territory_counts',
    may: '**** *--- *--- *--- *--- ----',
    row: territory,
    change: () => ({ opened_at: day }),
  },
  {
    on: 'rn_shop_cards',
    may: everybody,
    row: p => ({ slot: ['newsletter', 'feature', 'visit_email', 'feature'][p.nth] }),
    change: () => ({ title: 'X' }),
  },
  {
    on: 'rn_calendar_events',
    may: '**** oo-- o--- ---- ---- ----',
    row: p => ({ title: 'X', from_date: day, to_date: day, territory_ids: [p.territory_id] }),
    change: () => ({ title: 'Y' }),
  },

  { on: 'rn_products', may: everybody, row: () => ({ part_no: randomUUID() }), change: () => ({ description: 'X' }) },
  { on: 'rn_part_canon', may: '* * * * * *', by: ['product_id', p => p.rows.rn_products!.id] },
  {
    on: 'rn_product_components',
    may: everybody,
    row: p => ({ parent_id: p.rows.rn_products!.id, component_part_no: 'X', position: 0 }),
    change: () => ({ component_part_no: 'Y' }),
  },
  {
    on: 'rn_price_lists',
    may: '**** *--- *--- *--- ---- ----',
    row: () => ({ name: randomUUID() }),
    change: () => ({ source_sheet: 'X' }),
  },
  // Each territory carries the price list of its own place.
  {
    on: 'rn_territory_price_lists',
    may: '**** *--- *--- ---- ---- ----',
    row: p => ({ ...territory(p), price_list_id: p.rows.rn_price_lists!.id }),
    change: (_, me) => ({ created_by: me.id }),
  },
  {
    on: 'rn_price_list_items',
    may: '**** o--- o--- *--- ---- ----',
    change: () => ({ price: 2 }),
    row: p => ({
      price_list_id: p.rows.rn_price_lists!.id,
      product_id: p.rows.rn_products!.id,
      effective_from: day,
      price: 1,
    }),
  },
  { on: 'rn_current_prices', may: '* o o * - -', by: ['price_list_id', p => p.rows.rn_price_lists!.id] },
  { on: 'rn_dated_prices', may: '* o o * - -', by: ['price_list_id', p => p.rows.rn_price_lists!.id] },

  {
    on: 'accounts',
    may: '**** ooo- ooo- *--- ---- ----',
    row: p => ({ ...territory(p), name: randomUUID() }),
    change: () => ({ archived_at: null }),
  },
  {
    on: 'accounts with calls',
    may: '*-*- o-o- o-o- *--- ---- o---',
    by: ['id', p => p.account_id],
    change: () => ({ archived_at: null }),
  },
  {
    on: 'accounts retired',
    may: '***- o--- o--- *--- ---- ----',
    row: p => ({ ...territory(p), name: randomUUID(), archived_at: '2014-03-04' }),
    change: () => ({ archived_at: null }),
  },
  {
    on: 'rn_account_types',
    may: '**** *--- *--- *--- ---- ----',
    row: () => ({ name: randomUUID() }),
    change: () => ({ sort: 1 }),
  },
  { on: 'rn_account_settings', may: '**** ooo- ooo- *--- ---- ----', row: store, change: () => ({ notes: 'X' }) },
  {
    on: 'rn_account_contacts',
    may: workers,
    row: p => ({ ...store(p), role_label: 'X', name: 'X' }),
    change: () => ({ name: 'Y' }),
  },
  {
    on: 'rn_account_employees',
    may: workers,
    row: p => ({ ...store(p), name: 'X', kind: 'advisor' }),
    change: () => ({ name: 'Y' }),
  },
  { on: 'rn_account_products', may: workers, row: p => ({ ...store(p), part_no: 'K7' }), change: () => ({ par: 1 }) },
  { on: 'rn_shelf_sizes', may: '* o o - - -', by: ['account_id', p => p.account_id] },
  { on: 'rn_account_pricing', may: '* o o - - -', by: ['account_id', p => p.account_id] },

  {
    on: 'rn_visits',
    may: workers,
    row: p => ({ ...store(p), visit_date: day, week_ending: '2014-03-06', source: 'app' }),
    change: () => ({ notes: 'X' }),
  },
  {
    on: 'rn_visits another',
    may: workers,
    row: p => ({ ...store(p), visit_date: day, source: 'app' }),
    change: () => ({ notes: 'X' }),
  },
  {
    on: 'rn_visits retired',
    may: workers,
    row: p => ({ account_id: p.rows['accounts retired']!.id, visit_date: day, source: 'app' }),
    change: () => ({ notes: 'X' }),
  },
  { on: 'rn_retired_in_progress', may: '* o o - - -', by: ['id', p => p.rows['accounts retired']!.id] },
  { on: 'rn_doubtful_visits', may: '* o o - - -', by: ['id', p => p.rows.rn_visits!.id] },
  { on: 'rn_recent_visits', may: '* o o - - -', by: ['id', p => p.rows.rn_visits!.id] },
  { on: 'rn_last_visit', may: '* o o - - -', by: ['account_id', p => p.account_id] },
  {
    on: 'rn_visit_lines',
    may: workers,
    row: p => ({ visit_id: p.rows.rn_visits!.id, part_no: `K${p.nth}`, counted: 1, ordered: 5 }),
    change: () => ({ note: 'X' }),
  },
  {
    on: 'rn_invoices draft',
    may: workers,
    row: p => ({ ...store(p), kind: 'product' }),
    change: () => ({ notes: 'X' }),
  },
  {
    on: 'rn_invoices void',
    may: '*-** o-o- o-o- ---- ---- ----',
    row: p => ({ ...store(p), kind: 'product', status: 'void', week_ending: '2026-03-06' }),
    change: () => ({ notes: 'X' }),
  },
  {
    on: 'rn_invoices delivered',
    may: '*-*- o-o- o-o- *-*- *-*- o---',
    change: () => ({ customer_po: '7' }),
    row: p => ({
      ...store(p),
      kind: 'product',
      status: 'signed',
      signature: 'data:image/png,X',
      ordered_at: day,
      delivered_at: day,
    }),
  },
  { on: 'rn_invoice_summary', may: '* o o * * o', by: ['id', document('delivered')] },
  { on: 'rn_sheet_documents', may: '* o o * * o', by: ['id', document('delivered')] },
  { on: 'rn_sheet_lines', may: '* o o * * o', by: ['invoice_id', document('delivered')] },
  {
    on: 'rn_invoice_lines draft',
    may: workers,
    row: p => ({ invoice_id: document('draft')(p), part_no: 'K7', qty: 1 }),
    change: () => ({ note: 'X' }),
  },
  {
    on: 'rn_invoice_lines delivered',
    may: '*--- o--- o--- *--- *--- o---',
    row: p => ({ invoice_id: document('delivered')(p), part_no: 'K7', qty: 1 }),
    change: () => ({ note: 'X' }),
  },
  {
    on: 'rn_invoice_totals',
    may: '*--- o--- o--- *--- *--- o---',
    by: ['invoice_id', document('delivered')],
    adding: p => ({ ...store(p), invoice_id: document('draft')(p) }),
    change: () => ({ amount: 9 }),
  },
  {
    on: 'rn_account_tallies',
    may: '*--- o--- o--- *--- *--- o---',
    by: ['account_id', p => p.account_id],
    adding: p => ({ ...store(p), kind: 'visit', status: 'open', is_ordered: false, n: 1 }),
    change: () => ({ n: 9 }),
  },
  {
    on: 'rn_payments',
    may: '**** ooo- ooo- ---- ---- ----',
    change: p => ({ invoice_id: document('draft')(p) }),
    row: p => ({
      ...store(p),
      invoice_id: document('void')(p),
      method: 'cash',
      amount: 5,
      received_on: day,
      week_ending: '2020-01-03',
    }),
  },
  { on: 'rn_sheet_payments', may: '* o o - - -', by: ['id', p => p.rows.rn_payments!.id] },
  { on: 'rn_sheet_prepaid', may: '* o o - - -', by: ['id', p => p.rows.rn_payments!.id] },
  { on: 'rn_waiting_money', may: '* o o - - -', by: ['id', p => p.rows.rn_payments!.id] },

  { on: 'rn_van_seals', may: '* o o - - -', by: ['territory_id', p => p.territory_id] },
  {
    on: 'rn_stock_locations',
    may: '***- *--- *--- *--- *--- ----',
    row: p => ({ ...territory(p), kind: 'territory', name: 'X' }),
    change: () => ({ name: 'Y' }),
  },
  {
    on: 'rn_stock_locations warehouse',
    may: '***- *--- *--- *--- *--- *---',
    by: ['id', p => p.warehouse],
    adding: () => ({ kind: 'warehouse', name: 'X' }),
    change: () => ({ name: 'Y' }),
  },
  {
    on: 'rn_stock_docs load',
    may: '**** oooo oooo *--- ---- ----',
    row: p => ({ ...van(p), kind: 'load', status: 'draft' }),
    change: (_, me) => ({ discard_requested_by: me.id }),
  },
  {
    on: 'rn_stock_doc_lines',
    may: '**** oooo oooo *-*- ---- ----',
    row: p => ({ stock_doc_id: p.rows['rn_stock_docs load']!.id, part_no: 'K7' }),
    change: () => ({ qty_received: 1 }),
  },
  {
    on: 'rn_stock_docs count',
    may: '**-- oo-- oo-- ---- ---- ----',
    row: p => ({ ...van(p), kind: 'count', status: 'posted' }),
    change: () => ({ notes: 'X' }),
  },
  {
    on: 'rn_stock_moves',
    may: '**-* oo-- oo-- ---- ---- ----',
    change: () => ({ note: 'X' }),
    row: p => ({ ...van(p), part_no: 'K7', qty: -1, reason: 'sale', invoice_id: document('delivered')(p) }),
    adding: p => ({
      ...van(p),
      part_no: 'K7',
      qty: 1,
      reason: 'count',
      stock_doc_id: p.rows['rn_stock_docs count']!.id,
    }),
  },
  { on: 'rn_stock_on_hand', may: '* o o - - -', by: ['location_id', p => van(p).location_id] },
  { on: 'rn_van_par', may: workers, row: p => ({ ...van(p), part_no: 'K7', par: 1 }), change: () => ({ par: 2 }) },
  { on: 'rn_pull_queue', may: '* - - * - -', by: ['id', p => p.rows['rn_stock_docs load']!.id] },
  { on: 'rn_pull_queue_lines', may: '* - - * - -', by: ['stock_doc_id', p => p.rows['rn_stock_docs load']!.id] },
  { on: 'rn_delivery_queue', may: '* - - * * -', by: ['id', document('delivered')] },
  { on: 'rn_delivery_queue_lines', may: '* - - * * -', by: ['invoice_id', document('delivered')] },

  {
    on: 'rn_planned_calls',
    may: workers,
    row: p => ({ ...territory(p), ...store(p), planned_on: day }),
    change: () => ({ sort: 1 }),
  },
  {
    on: 'rn_calendar_notes',
    may: '**** oo-- oo-- ---- ---- ----',
    row: (p, me) => ({ ...territory(p), day, body: 'X', created_by: me.id }),
    change: () => ({ body: 'Y' }),
  },
  {
    on: 'rn_week_checkins open',
    may: '***- ooo- ooo- ---- ---- ----',
    row: p => ({ ...territory(p), week_ending: day }),
    change: () => ({ notes: 'X' }),
  },
  {
    on: 'rn_week_checkins turned in',
    may: '***- *oo- *oo- ---- ---- ----',
    change: () => ({ notes: 'X' }),
    row: (p, me) => ({ ...territory(p), week_ending: '2026-03-13', submitted_at: day, submitted_by: me.id }),
  },
  {
    on: 'rn_week_checkin_items',
    may: workers,
    row: p => ({ checkin_id: p.rows['rn_week_checkins open']!.id }),
    change: () => ({ amount: 1 }),
  },

  {
    on: 'rn_spiff_runs',
    may: workers,
    row: p => ({ ...store(p), run_date: day, week_ending: day, updated_at: day }),
    change: () => ({ basis: 'dms' }),
  },
  {
    on: 'rn_spiff_lines',
    may: workers,
    row: p => ({ ...store(p), run_id: p.rows.rn_spiff_runs!.id, payee_name: 'X' }),
    change: () => ({ payee_name: 'Y' }),
  },
  {
    on: 'rn_payout_copies',
    may: '*--- o--- o--- ---- ---- ----',
    row: p => ({ ...territory(p), week_ending: day, payouts: '[]' }),
    change: () => ({ copied_at: day }),
  },
  { on: 'rn_spiff_pot', may: '* o o - - -', by: ['account_id', p => p.account_id] },
  { on: 'rn_sheet_payouts', may: '* o o - - -', by: ['account_id', p => p.account_id] },
  {
    on: 'rn_account_spiff_columns',
    may: workers,
    row: p => ({ ...store(p), staff_group: 'advisor' }),
    change: () => ({ label: 'X' }),
  },
  {
    on: 'rn_spiff_rates store',
    may: '**** o--- o--- ---- ---- ----',
    change: () => ({ unit_value: 2 }),
    row: p => ({ ...store(p), colour: 'black', unit_value: 1, method: 'cash', funded_by: 'account' }),
  },
  {
    on: 'rn_spiff_rates common',
    may: '*--- *--- *--- ---- ---- ----',
    change: () => ({ unit_value: 2 }),
    row: p => ({
      kind: 'cap',
      colour: ['black', 'orange', 'red', 'blue'][p.nth],
      unit_value: 1,
      method: 'cash',
      funded_by: 'account',
    }),
  },
  {
    on: 'rn_account_equipment',
    may: workers,
    row: p => ({ ...store(p), part_no: 'K7' }),
    change: () => ({ note: 'X' }),
  },
  {
    on: 'rn_equipment_terms',
    may: '**** *--- *--- ---- ---- ----',
    row: p => ({ jurisdiction: `S${p.nth}`, title: 'X', body: 'X' }),
    change: () => ({ code: 'X' }),
  },
  {
    on: 'rn_equipment_agreements',
    may: '**** ooo- ooo- ---- ---- ----',
    change: () => ({ signed_title: 'X' }),
    row: p => ({ ...store(p), jurisdiction: 'UT', agreement_date: day, terms_title: 'X', terms_body: 'X' }),
  },
  {
    on: 'rn_equipment_returns',
    may: '**** ooo- ooo- ---- ---- ----',
    row: p => ({ ...store(p), return_date: day }),
    change: () => ({ signed_title: 'X' }),
  },
  {
    on: 'rn_account_equipment returned',
    may: workers,
    row: p => ({ ...store(p), part_no: 'K7', return_id: p.rows.rn_equipment_returns!.id, removed_on: day }),
    change: () => ({ note: 'X' }),
  },

  {
    on: 'rn_special_orders open',
    may: '**** oo-- oo-- *--- ---- ----',
    row: (p, me) => ({ ...store(p), part_no: 'K7', qty: 1, requested_by: me.id }),
    change: () => ({ note: 'X' }),
  },
  {
    on: 'rn_special_orders arrived',
    may: '**-* oo-- oo-- *--- ---- ----',
    change: () => ({ note: 'X' }),
    row: (p, me) => ({ ...store(p), part_no: 'K7', qty: 1, requested_by: me.id, approved_at: day, fulfilled_at: day }),
  },
  {
    on: 'rn_special_order_turndowns',
    may: asked,
    row: (p, me) => ({ special_order_id: p.rows['rn_special_orders arrived']!.id, requested_by: me.id }),
    change: () => ({ reason: 'X' }),
  },
  {
    on: 'rn_time_off',
    may: asked,
    row: (p, me) => ({ ...territory(p), from_date: day, to_date: day, requested_by: me.id }),
    change: () => ({ reason: 'X' }),
  },
  {
    on: 'rn_spiff_changes',
    may: workers,
    change: () => ({ new_tech: 1 }),
    row: (p, me) => ({
      ...store(p),
      account_product_id: p.rows.rn_account_products!.id,
      part_no: 'K7',
      requested_by: me.id,
    }),
  },
  {
    on: 'rn_token_changes',
    may: workers,
    row: (p, me) => ({ ...store(p), colour: 'black', new_value: 1, requested_by: me.id }),
    change: () => ({ new_value: 2 }),
  },
  {
    on: 'rn_term_changes',
    may: workers,
    row: (p, me) => ({ ...store(p), new_terms: 'COD', requested_by: me.id }),
    change: () => ({ new_terms: 'Cash' }),
  },
  {
    on: 'rn_account_requests',
    may: asked,
    row: (p, me) => ({ ...territory(p), name: 'X', requested_by: me.id }),
    change: () => ({ name: 'Y' }),
  },
  {
    on: 'rn_login_requests',
    may: asked,
    row: (p, me) => ({ ...store(p), email: 'x@example.com', role: 'parts', requested_by: me.id }),
    change: () => ({ name: 'Y' }),
  },
  { on: 'rn_open_requests', may: '* o o * - -', by: ['id', p => p.rows['rn_special_orders open']!.id] },

  {
    on: 'rn_history_months',
    may: '*--- o--- o--- ---- ---- o---',
    change: () => ({ units: 1 }),
    row: p => ({ ...territory(p), ...store(p), dealer_name: `Dealer ${p.nth}`, year: 2020, month: 1 }),
  },
  { on: 'rn_history_visit_months', may: '* o o - - o', by: ['account_id', p => p.account_id] },
  {
    on: 'rn_history_products',
    may: '*--- o--- o--- ---- ---- o---',
    change: () => ({ units: 1 }),
    row: p => ({ ...territory(p), ...store(p), dealer_name: `Dealer ${p.nth}`, year: 2020 }),
  },
  {
    on: 'rn_history_visits',
    may: '*--- o--- o--- ---- ---- o---',
    change: () => ({ units: 1 }),
    row: p => ({ ...territory(p), ...store(p), dealer_name: `Dealer ${p.nth}`, visit_date: day }),
  },
  {
    on: 'rn_history_loads',
    may: '---- ---- ---- ---- ---- ----',
    by: ['distributor_id', p => p.distributor_id],
    adding: () => ({ version: 9, loaded_at: day }),
    change: () => ({ version: 9 }),
  },
  {
    on: 'rn_history_price_adjust',
    may: '**** oooo oooo ---- ---- o---',
    change: () => ({ note: 'X' }),
    row: (p, me) => ({
      dealer_name: `Dealer ${p.nth}`,
      year: 2020,
      service_price: 1,
      adjusted_by: me.id,
      adjusted_at: day,
    }),
  },
  {
    on: 'rn_report_groups',
    may: '**** **** **** *--- *--- ----',
    row: () => ({ name: 'X', members: [] }),
    change: () => ({ name: 'Y' }),
  },
  {
    on: 'rn_shop_cpro',
    may: '*--- o--- o--- ---- ---- oh-h',
    row: p => ({ ...store(p), from_date: day, to_date: day, ro_count: 1 }),
    change: () => ({ ro_count: 2 }),
  },
  {
    on: 'rn_shop_settings',
    may: '---- ---- ---- ---- ---- ----',
    row: p => ({ ...store(p), labor_cost: 1 }),
    by: ['account_id', p => p.account_id],
    change: () => ({ labor_cost: 2 }),
  },
  {
    on: 'rn_line_prices',
    may: '---- ---- ---- ---- ---- ----',
    by: ['account_id', p => p.account_id],
    adding: p => ({ ...store(p), part_no: 'X', effective_from: day, written_on: day }),
    change: () => ({ markup: 1 }),
  },
  {
    on: 'rn_shelf_years',
    may: '*--- o--- o--- ---- ---- ----',
    by: ['account_id', p => p.account_id],
    adding: p => ({ ...store(p), year: 2020, part_no: 'X' }),
    change: () => ({ sold: 9 }),
  },
  {
    on: 'rn_sales_plans',
    may: '**** *--- o--- ---- ---- ----',
    row: p => ({ ...territory(p), fiscal_year: 2026, first_week_ending: day }),
    change: () => ({ quota: 1 }),
  },
  {
    on: 'rn_sales_weeks',
    may: '**** *ooo oooo ---- ---- ----',
    row: p => ({ ...territory(p), week_ending: day, sales: 2, source: 'typed' }),
    change: () => ({ sales: 1 }),
  },
]

const columns = [
  ['admin', 'super_admin', 'distributor_admin'],
  ['sales_manager'],
  ['fieldhand'],
  ['warehouse_manager'],
  ['driver'],
  ['manager', 'advisor', 'parts'],
]

let backend: TestBackend
/** An admin of the other distributor. */
let rival: Login
const logins: { role: string; column: number; me: Login }[] = []
const places = {} as Record<'home' | 'near' | 'apart' | 'far', Place>
afterAll(() => backend?.stop())

beforeAll(async () => {
  backend = await testBackend()
  const firm = (await aDistributor(backend)).id
  const other = (await aDistributor(backend)).id
  const warehouses = { [firm]: await aWarehouse(backend, firm), [other]: await aWarehouse(backend, other) }
  for (const [nth, name] of (['home', 'near', 'apart', 'far'] as const).entries()) {
    const distributor_id = name === 'far' ? other : firm
    const land = await aTerritory(backend, distributor_id)
    const shop = await aStore(backend, land)
    const clerk = await backend.login({ role: 'advisor', distributor_id, dealer_id: shop.id, name: `K${nth}` })
    places[name] = {
      distributor_id,
      territory_id: land.id,
      account_id: shop.id,
      warehouse: warehouses[distributor_id]!.id,
      clerk: clerk.id,
      nth,
      rows: {},
    }
  }

  // Everybody belongs to the home territory or store. The store logins were also handed the group that the neighbour's store is in.
  const { home, near } = places
  const group = await aRow(backend, 'account_groups', { distributor_id: firm, name: 'Shared' })
  await backend.sql('update accounts set group_id = $1 where id = $2', [group.id, near.account_id])
  for (const [column, roles] of columns.entries()) {
    for (const role of roles) {
      const me = await backend.login({
        role,
        distributor_id: firm,
        territory_id: home.territory_id,
        dealer_id: home.account_id,
      })
      await aRow(backend, 'role_assignments', {
        distributor_id: firm,
        person_id: me.id,
        role,
        scope_kind: 'group',
        scope_id: group.id,
      })
      logins.push({ role, column, me })
    }
  }
  rival = await backend.login({ role: 'admin', distributor_id: other })
  for (const { client } of [logins[0]!.me, rival]) {
    await client
      .rpc('rn_setup_distributor', { p_prefix: 'TST', p_timezone: 'America/Denver', p_week_ends_on: 5 })
      .throwOnError()
  }

  // From here on, each write of a page fails, and the error tells which rows it would have written.
  await backend.sql(`
    create function private.tell() returns trigger language plpgsql as $$
    begin
      if private.from_page() and exists (select from touched) then
        raise exception 'touched %', (select json_agg(t) from touched t);
      end if;
      return null;
    end $$`)

  const colleague = { id: randomUUID() }
  for (const { on, row, by } of lines) {
    for (const place of Object.values(places)) {
      const made =
        row &&
        (await aRow(backend, on.split(' ')[0]!, { distributor_id: place.distributor_id, ...row(place, colleague) }))
      place.rows[on] = made ?? { [by![0]]: by![1](place) }
    }
  }
  // A visit counts as a call once somebody has begun it, which `visited_by` says.
  await backend.sql(
    'update rn_visits v set visited_by = p.id from profiles p where p.distributor_id = v.distributor_id',
  )
  await backend.sql(`
    do $$ declare relation regclass; act text;
    begin
      for relation, act in select oid, a from pg_class, unnest('{insert,update,delete}'::text[]) a
                           where relnamespace = 'public'::regnamespace and relkind = 'r' loop
        execute format('create trigger zz_tell_%1$s after %1$s on %2$s referencing %3$s table as touched for each statement execute function private.tell()',
          act, relation, case act when 'delete' then 'old' else 'new' end);
      end loop;
    end $$`)
})

const relation = ({ on }: Line) => on.split(' ')[0]!
const keyOf = (line: Line) => line.by?.[0] ?? 'id'
const names = ['home', 'near', 'apart', 'far'] as const
type Name = (typeof names)[number]
type Answer = { data: unknown; error: { code: string; message: string } | null }
interface Request {
  in(column: string, values: string[]): PromiseLike<Answer>
}

/** The places whose rows were read or, as the error tells, would have been written. */
function reached(line: Line, { data, error }: Answer): Name[] | null {
  const told = /^touched (.*)$/s.exec(error?.message ?? '')?.[1]
  if (error && !told) return null
  const keys = ((told ? JSON.parse(told) : (data ?? [])) as Row[]).map(row => String(row[keyOf(line)]))
  return names.filter(name => keys.includes(String(places[name].rows[line.on]![keyOf(line)])))
}

async function read(line: Line, me: Login): Promise<Name[]> {
  const key = keyOf(line)
  const rows = (head: boolean) =>
    me.client
      .from(relation(line))
      .select(key, head ? { count: 'exact', head } : {})
      .in(
        key,
        names.map(name => places[name].rows[line.on]![key]),
      )
  const [{ data, error }, { count }] = await Promise.all([rows(false), rows(true)])
  if (error ?? count !== data.length) throw new Error(`${line.on}: ${error?.message ?? 'counts what it does not read'}`)
  return reached(line, { data, error })!
}

/** Tries all rows in one request and, when one of them is refused with words, each by itself. */
async function write(line: Line, ask: (place: Place) => Request): Promise<Name[]> {
  const key = keyOf(line)
  const id = (name: Name): string => places[name].rows[line.on]![key]
  const together = reached(line, await ask(places.home).in(key, names.map(id)))
  if (together) return together
  const found: Name[] = []
  for (const name of names)
    if (reached(line, await ask(places[name]).in(key, [id(name)]))?.includes(name)) found.push(name)
  return found
}

async function add(line: Line, me: Login): Promise<Name[]> {
  const found: Name[] = []
  for (const name of ['home', 'near', 'far'] as const) {
    const place = places[name]
    const row = (line.adding ?? line.row)?.(place, me)
    if (!row) continue
    const values = relation(line) === 'distributors' ? row : { distributor_id: place.distributor_id, ...row }
    const { error } = await me.client.from(relation(line)).insert(values)
    // The database checks keys last. A row that is refused as a double has passed all other rules.
    if (error?.message.startsWith('touched') || ['23505', '23P01'].includes(error?.code ?? '')) found.push(name)
    else if (!['42501', 'P0001'].includes(error?.code ?? ''))
      throw new Error(`${line.on}: ${error?.message ?? 'was added, and nobody told'}`)
  }
  return found
}

/**
 * The sign for the places whose rows somebody reached. Rows are only added at home, at the neighbour's (`near`) and at another distributor's (`far`),
 * so the first two stand for all.
 */
const signs: Record<string, string> = { '': '-', home: 'o', 'home near': '*', 'home near apart': '*' }
const signsOfStores: Record<string, string> = { '': '-', home: 'h', 'home near': 'o', 'home near apart': '*' }
const sign = (found: Name[], column: number) =>
  (column < 5 ? signs : signsOfStores)[found.join(' ')] ?? `(${found.join(' ')})`

test('every table and view has a line', async () => {
  const rows = await backend.sql<{ name: string }>(`
    select relname as name from pg_class where relnamespace = 'public'::regnamespace and relkind in ('r', 'v', 'm') order by relname`)
  expect([...new Set(lines.map(relation))].sort()).toEqual(rows.map(row => row.name))
})

test('every role reads and writes what it should, and nothing of another distributor', async () => {
  const wrong: string[] = []
  for (const line of lines) {
    await Promise.all(
      logins.map(async ({ role, column, me }) => {
        const table = () => me.client.from(relation(line))
        const found = [await read(line, me)]
        if (line.change) {
          found.push(
            await add(line, me),
            await write(line, place => table().update(line.change!(place, me))),
            await write(line, () => table().delete()),
          )
        }
        const is = found.map(places => sign(places, column)).join('')
        const should = line.may.split(' ')[column]!
        if (is !== should) wrong.push(`${role} on ${line.on}: ${is} and not ${should}`)
      }),
    )
  }
  expect(wrong).toEqual([])
}, 900_000)

test("what hangs on another distributor's rows, or meets them by their keys, is refused", async () => {
  const { home, far } = places
  const { me } = logins[0]!
  const theirs = new Set([
    far.territory_id,
    far.account_id,
    far.warehouse,
    ...Object.values(far.rows).map((row): string => row.id),
  ])
  const wrong: string[] = []
  const refused = (what: string, { error }: Answer) => {
    if (!error || error.message.startsWith('touched')) wrong.push(`${what}: ${error ? 'was written' : 'no error'}`)
  }
  await Promise.all(
    lines
      .filter(line => line.row && line.change)
      .map(async line => {
        const table = () => me.client.from(relation(line))
        const row = line.row!(far, me)
        if (Object.values(row).some(value => theirs.has(value))) {
          refused(`${line.on} with their ids`, await table().insert({ distributor_id: home.distributor_id, ...row }))
        }
        refused(
          `${line.on} over theirs`,
          await table().upsert({
            distributor_id: home.distributor_id,
            ...line.row!(home, me),
            id: far.rows[line.on]!.id,
          }),
        )
      }),
  )
  expect(wrong).toEqual([])
})

test('no row of ours comes to name one of theirs', async () => {
  const { home, far } = places
  const { me } = logins[0]!
  const keys = await backend.sql<{ from: string; column: string; to: string }>(`
    select k.conrelid::regclass::text as from, a.attname as column, k.confrelid::regclass::text as to
    from pg_constraint k join pg_attribute a on a.attrelid = k.conrelid and a.attnum = any (k.conkey)
    where k.contype = 'f' and k.connamespace = 'public'::regnamespace and a.attname <> 'distributor_id'
    union
    select attrelid::regclass::text, attname, 'territories'
    from pg_attribute join pg_class c on c.oid = attrelid and relnamespace = 'public'::regnamespace and relkind = 'r'
    where attname = 'territory_id'`)
  const wrong = new Set<string>()
  await Promise.all(
    keys.map(async ({ from, column, to }) => {
      const theirs = lines.find(line => relation(line) === to && line.row)
      for (const line of lines.filter(line => relation(line) === from && line.row && line.change)) {
        const link = { [column]: far.rows[theirs!.on]!.id }
        const table = () => me.client.from(from)
        const answers = await Promise.all([
          table().update(link).eq('id', home.rows[line.on]!.id),
          table().insert({ distributor_id: home.distributor_id, ...line.row!(home, me), ...link }),
        ])
        for (const { error } of answers)
          if (error?.message.startsWith('touched') && error.message.includes(link[column]))
            wrong.add(`${line.on}.${column}`)
      }
    }),
  )
  expect([...wrong].sort()).toEqual([])
})

test('functions and embedded rows tell nothing of another distributor, and write nothing there', async () => {
  const { home, far } = places
  const { me } = logins[0]!
  const { distributor_id } = far
  // Between two counts something was sold.
  const call = await aRow(backend, 'rn_visits', {
    distributor_id,
    ...store(far),
    visit_date: later,
    week_ending: later,
  })
  await aRow(backend, 'rn_visit_lines', { distributor_id, visit_id: call.id, part_no: 'K3', counted: 2 })
  const left = 'insert into private.left_territories (account_id, until, territory_id) values ($1, $2, $3)'
  await backend.sql(left, [far.account_id, later, far.territory_id])
  const had = `insert into private.bank_had (person_id, name, account_id, week_ending, method, amount) values ($1, 'X', $2, $3, 'card', 1)`
  await backend.sql(had, [randomUUID(), far.account_id, day])
  const run_id = far.rows.rn_spiff_runs!.id
  await aRow(backend, 'rn_spiff_lines', { distributor_id, ...store(far), run_id, payee_name: 'X', method: 'cash' })
  const theirs = [
    far.territory_id,
    far.account_id,
    'K3',
    ...Object.values(far.rows)
      .map((row): string => row.id)
      .filter(id => id?.length === 36),
  ]
  const ahead = { p_territory: far.territory_id, p_from: day, p_days: 5, p_pct: 1 }
  const asks: Record<string, Row> = {
    rn_person_name: { p_id: far.clerk },
    rn_history_bundle: { p_part: 'vm' },
    rn_home_rollup: { p_week: day, p_today: day },
    rn_report_live_months: { p_with_test: true },
    rn_load_previous: { p_accounts: [far.account_id] },
    rn_checkin_period: { p_from: day, p_to: later, p_since: day, p_end: later },
    rn_checkin_all: { p_from: day, p_to: later, p_since: day, p_end: later },
    rn_checkin_left: { p_territory: far.territory_id, p_from: day, p_to: later, p_since: day, p_end: later },
    rn_checkin_sheet: { p_territory: far.territory_id, p_from: day, p_to: later, p_since: day, p_end: later },
    rn_payouts: { p_from: day, p_to: later },
    rn_payouts_had: { p_week: day },
    rn_payouts_told: { p_week: day },
    rn_sheet_cash: { p_from: day, p_to: '2027-12-31' },
    rn_tracker_weeks: { p_from: '2026-01-01', p_to: '2026-12-31', p_territory: far.territory_id },
    rn_shelf_names: { p_account: far.account_id, p_year: 2026 },
    rn_sold_vs_restocked_json: { p_year: 2026, p_accounts: [far.account_id] },
    rn_my_account_lines: { p_account: far.account_id },
    rn_my_account_spans: { p_account: far.account_id },
    rn_suggest_load: ahead,
    rn_stock_order_suggest: ahead,
    rn_stock_order_specials: {},
  }
  const wrong: string[] = []
  for (const [name, values] of Object.entries(asks)) {
    const tells = async ({ client }: Login) => {
      const answer = JSON.stringify((await client.rpc(name, values)).data)
      return theirs.some(id => answer.includes(id))
    }
    if (!(await tells(rival))) wrong.push(`${name} tells their own admin nothing`)
    await Promise.all(
      logins.map(async ({ role, me }) => {
        if (await tells(me)) wrong.push(`${name} tells ${role}`)
      }),
    )
  }
  expect(wrong).toEqual([])

  expect((await me.client.rpc('rn_purge_documents', { p_ids: [document('draft')(far)] })).data).toBe(0)
  const order = {
    p_notes: 'X',
    p_lines: [{ part_no: 'K7', qty: 1 }],
    p_specials: [far.rows['rn_special_orders arrived']!.id],
  }
  expect((await me.client.rpc('rn_stock_order_place', order)).error?.message).toBe(
    'A special order on this list has moved on. Press Suggest again.',
  )

  // Rows of our distributor that name a row of another one, which no foreign key would allow.
  const [line, load] = [home.rows.rn_spiff_lines!.id, home.rows['rn_stock_docs load']!.id]
  await backend.sql(`set session_replication_role = replica;
    update rn_spiff_lines set employee_id = '${far.rows.rn_account_employees!.id}' where id = '${line}';
    update rn_stock_doc_lines set stock_doc_id = '${load}' where id = '${far.rows.rn_stock_doc_lines!.id}';
    reset session_replication_role`)
  expect((await me.client.from('rn_spiff_lines').select('rn_account_employees(name)').eq('id', line)).data).toEqual([
    { rn_account_employees: null },
  ])
  expect((await me.client.from('rn_stock_docs').select('rn_stock_doc_lines(count)').eq('id', load)).data).toEqual([
    { rn_stock_doc_lines: [{ count: 1 }] },
  ])
})

const acts: {
  name: string
  /** One sign for each kind of login, as for views in `Line`. */
  may: string
  ask: (place: Place) => Row
  /** Something that an answer contains if it tells about this place. Without `tells`, the function doesn't read there, but writes. */
  tells?: (place: Place) => string
}[] = [
  {
    name: 'rn_spiff_week',
    may: '* o o - - -',
    ask: p => ({ p_account: p.account_id, p_week: day }),
    tells: ({ rows }) => rows.rn_spiff_lines!.id,
  },
  {
    name: 'rn_spiff_save',
    may: '* o o - - -',
    ask: p => ({
      p_run: { ...store(p), run_date: later, week_ending: later },
      p_lines: [{ id: randomUUID(), payee_name: 'X' }],
    }),
  },
  {
    name: 'rn_spiff_move',
    may: '* o o - - -',
    ask: ({ rows }) => ({
      p_run: rows.rn_spiff_runs!.id,
      p_seen: day,
      p_lines: [rows.rn_spiff_lines!.id],
      p_stay: [],
      p_week: later,
    }),
  },
  {
    name: 'rn_series_change',
    may: '* o o - - -',
    ask: p => ({
      p_account: p.account_id,
      p_seen: { call_frequency_weeks: null, call_anchor: null },
      p_series: { call_frequency_weeks: 2, call_anchor: day },
      p_gone: [],
      p_calls: [],
    }),
  },
  {
    name: 'rn_token_set',
    may: '* - - - - -',
    ask: p => ({ p_account: p.account_id, p_colour: 'black', p_value: 3 }),
  },
  {
    name: 'rn_equipment',
    may: '* o o - - -',
    ask: p => ({ p_account: p.account_id }),
    tells: ({ rows }) => rows.rn_account_equipment!.id,
  },
  {
    name: 'rn_equipment_place',
    may: '* o o - - -',
    ask: p => ({ p_account: p.account_id, p_machines: [{ id: randomUUID(), part_no: 'K7' }] }),
  },
  {
    name: 'rn_equipment_collect',
    may: '* o o - - -',
    ask: p => ({ p_account: p.account_id, p_machines: [{ id: p.rows.rn_account_equipment!.id }], p_on: day }),
  },
  {
    name: 'rn_equipment_delete',
    may: '* o o - - -',
    ask: p => ({ p_account: p.account_id, p_machine: p.rows.rn_account_equipment!.id }),
  },
  {
    name: 'rn_equipment_sign',
    may: '* o o - - -',
    ask: ({ rows }) => ({
      p_paper: rows.rn_equipment_returns!.id,
      p_seen: [{ id: rows['rn_account_equipment returned']!.id }],
      p_ink: { signed_on_paper: true, signed_at: day },
    }),
  },
  {
    name: 'rn_account_copy',
    may: '* o o - - -',
    ask: p => ({ p_id: p.account_id, p_kept: p.account_id }),
    tells: () => day,
  },
  {
    name: 'rn_account_attached',
    may: '* o o * * o',
    ask: p => ({ p_id: p.account_id }),
    tells: ({ rows }) => rows['rn_invoices delivered']!.document_no,
  },
  { name: 'rn_account_delete', may: '* - - - - -', ask: p => ({ p_id: p.rows.accounts!.id }) },
  {
    name: 'rn_paper',
    may: '* o o * * o',
    ask: p => ({ p_id: document('delivered')(p) }),
    tells: ({ rows }) => rows['rn_invoices delivered']!.document_no,
  },
  {
    name: 'rn_sign',
    may: '* o o - - -',
    ask: p => ({ p_docs: [{ id: document('draft')(p) }], p_ink: { signed_on_paper: true, signed_at: day } }),
  },
  {
    name: 'rn_visit_save',
    may: '* o o - - -',
    ask: p => ({
      p_visit: {
        id: randomUUID(),
        distributor_id: p.distributor_id,
        ...store(p),
        visit_date: day,
        source: 'app',
        status: 'open',
        updated_at: day,
      },
      p_lines: [],
    }),
  },
  {
    name: 'rn_visit_merge',
    may: '* o o - - -',
    ask: ({ rows }) => ({ p_kept: rows.rn_visits!.id, p_others: [rows['rn_visits another']!.id] }),
  },
  {
    name: 'rn_paper_land',
    may: '* o o - - -',
    ask: p => ({
      p_visit: p.rows.rn_visits!.id,
      p_docs: [
        { head: { id: randomUUID(), kind: 'product', distributor_id: p.distributor_id, ...store(p) }, ink: null },
      ],
    }),
  },
  {
    name: 'rn_count_post',
    may: '* o o - - -',
    ask: p => ({ p_id: randomUUID(), p_location: van(p).location_id, p_lines: [] }),
  },
  {
    name: 'rn_my_account_lines',
    may: '* o o - - o',
    ask: p => ({ p_account: p.account_id }),
    tells: p => p.account_id,
  },
  {
    name: 'rn_my_account_spans',
    may: '* o o - - o',
    ask: p => ({ p_account: p.account_id }),
    tells: ({ nth }) => `K${nth}`,
  },
]

test('an act of the database does for its caller what his own requests could, and nothing for who has left', async () => {
  const left = await backend.login({ role: 'admin', distributor_id: places.home.distributor_id, retired_at: day })
  const wrong: string[] = []
  for (const { name, may, ask, tells = () => 'touched' } of acts) {
    await Promise.all(
      [...logins, { role: 'retired', column: 6, me: left }].map(async ({ role, column, me }) => {
        const found: Name[] = []
        for (const where of ['home', 'near', 'far'] as const) {
          const { data, error } = await me.client.rpc(name, ask(places[where]))
          if ((error?.message ?? JSON.stringify(data)).includes(tells(places[where]))) found.push(where)
        }
        const is = sign(found, column)
        const should = may.split(' ')[column] ?? '-'
        if (is !== should) wrong.push(`${role} by ${name}: ${is} and not ${should}`)
      }),
    )
  }
  expect(wrong).toEqual([])
})

test('money that a distributor keeps from its drivers reaches them in no way, and others as before', async () => {
  const { home } = places
  const sum = 7331.17
  // Every amount in the database becomes `sum`, where its column allows that. So the test can search all answers for it.
  await backend.sql(`
    do $$ declare c record;
    begin
      set local session_replication_role = replica;
      for c in select attrelid::regclass as rows_of, attname from pg_attribute a join pg_class t on t.oid = attrelid
               where relnamespace = 'public'::regnamespace and relkind = 'r' and atttypid = 'numeric'::regtype and attgenerated = ''
                 and attname !~ 'qty|units|visits|counted|ordered|delivered|suggested|^par' and relname not in ('rn_distributor_settings', 'rn_products') loop
        begin
          execute format('update %s set %I = ${sum}', c.rows_of, c.attname);
        exception when check_violation or raise_exception or unique_violation or numeric_value_out_of_range then null;
        end;
      end loop;
    end $$`)
  const capabilities = [
    'see_all_territories',
    'report_all_territories',
    'deliver',
    'pull_orders',
    'pull_bulk',
    'verify',
  ]
  for (const role of ['driver', 'warehouse_manager']) {
    for (const capability of capabilities) {
      await backend.sql(
        'insert into rn_role_capabilities (distributor_id, role, capability) values ($1, $2, $3) on conflict do nothing',
        [home.distributor_id, role, capability],
      )
    }
  }
  const delivery = document('delivered')(home)
  const asks: Record<string, Row> = {
    ...Object.fromEntries(acts.filter(({ tells }) => tells).map(({ name, ask }) => [name, ask(home)])),
    rn_history_bundle: { p_part: 'vm' },
    rn_report_live_months: { p_with_test: true },
    rn_home_rollup: { p_week: day, p_today: day },
    rn_checkin_period: { p_from: day, p_to: later, p_since: day, p_end: later },
    rn_payouts: { p_from: day, p_to: later },
    rn_payouts_had: { p_week: day },
    rn_payouts_told: { p_week: day },
    rn_sheet_cash: { p_from: day, p_to: later },
    rn_tracker_weeks: { p_from: '2026-01-01', p_to: '2026-12-31' },
    rn_sold_vs_restocked_json: { p_year: 2026, p_accounts: [home.account_id] },
    rn_sign: { p_docs: [{ id: delivery, mark: 'X' }], p_ink: { signed_on_paper: true, signed_at: day } },
  }
  /** The tables and functions whose answers show the amount to somebody, and the queries that find the delivery by it. */
  const seenBy = async ({ client }: Login) => {
    const answers: [string, PromiseLike<Answer>][] = [
      ...[...new Set(lines.map(relation))].map((name): [string, PromiseLike<Answer>] => [
        name,
        client.from(name).select('*'),
      ]),
      ...Object.entries(asks).map(([name, values]): [string, PromiseLike<Answer>] => [name, client.rpc(name, values)]),
      ['by filter', client.from('rn_invoices').select('id').gt('tax_amount', 1)],
      ['by order', client.from('rn_invoices').select('id').not('tax_amount', 'is', null).order('tax_amount')],
    ]
    const found: string[] = []
    for (const [name, answer] of answers) {
      const { data } = await answer
      const told = JSON.stringify(data) ?? ''
      if (told.includes(String(sum)) || (name.startsWith('by ') && told.includes(delivery))) found.push(name)
    }
    return found
  }
  const [driver, keeper] = ['driver', 'warehouse_manager'].map(name => logins.find(({ role }) => role === name)!.me)
  const openly = [
    'rn_delivery_queue',
    'rn_invoices',
    'rn_invoice_summary',
    'rn_paper',
    'rn_sign',
    'by filter',
    'by order',
  ]
  expect(await seenBy(driver!)).toEqual(expect.arrayContaining([...openly, 'rn_history_months', 'rn_history_bundle']))
  await backend.sql('update rn_distributor_settings set drivers_see_prices = false')
  expect(await seenBy(driver!)).toEqual([])
  expect(await seenBy(keeper!)).toEqual(expect.arrayContaining([...openly, 'rn_history_months']))

  // The driver still has the delivery, and can change it. A page of an earlier version can do that, too, as long as the delivery has no tax.
  const queue = () => driver!.client.from('rn_delivery_queue')
  expect((await queue().select('id, tax_amount').eq('id', delivery)).data).toEqual([{ id: delivery, tax_amount: null }])
  const written = { message: expect.stringMatching(/^touched/) }
  expect((await queue().update({ customer_po: '7' }).eq('id', delivery).select('id')).error).toMatchObject(written)
  await backend.sql('update rn_invoices set tax_amount = null')
  const before = driver!.client.from('rn_invoices').update({ customer_po: '7' }).eq('id', delivery)
  expect((await before.select('id')).error).toMatchObject(written)
})

test('a view that runs as its owner is written to by nobody, but for what is named here', async () => {
  expect(
    await backend.sql(`
      select relname as view, array_agg(distinct attname::text) as columns
      from pg_class v join pg_attribute a on a.attrelid = v.oid and a.attnum > 0
      where relnamespace = 'public'::regnamespace and relkind = 'v' and not 'security_invoker=true' = any (coalesce(reloptions, '{}'))
        and (has_column_privilege('authenticated', v.oid, attnum, 'insert, update') or has_table_privilege('authenticated', v.oid, 'delete'))
      group by relname`),
  ).toEqual([{ view: 'rn_delivery_queue', columns: ['customer_po', 'printed_at', 'pulled_by', 'pulled_lines'] }])
})

test('what somebody looks for is compared with no row that a view hides from them', async () => {
  const theirs = `where distributor_id = '${places.far.distributor_id}'`
  await backend.sql(`set session_replication_role = replica;
    update rn_invoice_lines set note = 'theirs' ${theirs};
    update rn_stock_doc_lines set part_no = 'theirs', product_id = null, stock_doc_id = '${places.far.rows['rn_stock_docs load']!.id}' ${theirs};
    update rn_stock_locations set name = 'theirs' ${theirs};
    reset session_replication_role`)
  // With many rows, Postgres may choose by itself to look through a whole table.
  await backend.sql('set enable_nestloop = off; set enable_indexscan = off; set enable_bitmapscan = off')
  const told: string[] = []
  for (const [view, column] of [
    ['rn_delivery_queue_lines', 'note'],
    ['rn_pull_queue_lines', 'part_no'],
    ['rn_pull_queue', 'location_name'],
  ] as const) {
    // Postgres refuses this pattern as soon as it meets a text that begins like it. So a refusal tells that there is one.
    const look = async ({ client }: Login) => (await client.from(view).select('id').like(column, 'their\\')).error
    if (!(await look(rival))) told.push(`${view} tells their own admin nothing`)
    for (const { role, me } of logins) if (await look(me)) told.push(`${view} tells ${role}`)
  }
  expect(told).toEqual([])
})
