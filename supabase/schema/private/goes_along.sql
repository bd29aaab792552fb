-- The tables whose rows don't keep their store or territory from being deleted. Nobody would miss most of them, so they are deleted with it. Others
-- have checks of their own: a store's calls and documents, a territory's stores and its van.
-- `link`: `account_id` for the tables of a store, `territory_id` for those of a territory.
-- A store's counts of repair orders (`rn_shop_cpro`) are deleted with it, too.
create or replace function private.goes_along(link text) returns text[] language sql immutable as $$
  select case link when 'account_id' then '{rn_account_products,rn_account_contacts,rn_account_employees,rn_account_spiff_columns,rn_spiff_rates,
      rn_planned_calls,rn_account_settings,rn_visits,rn_invoices,rn_shop_cpro}'
    else '{accounts,rn_stock_locations,rn_territory_settings,rn_territory_price_lists,rn_territory_counts,rn_calendar_notes}' end::text[] $$;
