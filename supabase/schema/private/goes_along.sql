-- What goes along with them, because nobody misses it. Calls and documents of a store are judged by themselves, and so is a territory's van.
-- What its own login has counted.
create or replace function private.goes_along(link text) returns text[] language sql immutable as $$
  select case link when 'account_id' then '{rn_account_products,rn_account_contacts,rn_account_employees,rn_account_spiff_columns,rn_spiff_rates,
      rn_planned_calls,rn_account_settings,rn_visits,rn_invoices,rn_shop_cpro}'
    else '{accounts,rn_stock_locations,rn_territory_settings,rn_territory_price_lists,rn_territory_counts,rn_calendar_notes}' end::text[] $$;
