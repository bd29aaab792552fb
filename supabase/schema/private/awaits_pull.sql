-- Whether a load still waits for the warehouse to pull it. If the distributor hasn't set who pulls, reps pull their own loads as long as there is no
-- warehouse.
create or replace function private.awaits_pull(load rn_stock_docs) returns boolean language sql stable as $$
  select load.pulled_by is null and load.counterparty_location_id is not null and not coalesce(
    (select reps_pull_own_loads from rn_distributor_settings where distributor_id = load.distributor_id),
    not exists (select from rn_stock_locations where distributor_id = load.distributor_id and kind = 'warehouse' and active)) $$;
