-- Whether a special order has arrived and lies with the person who hands over a document's goods. `delivered`: true for a driver, false for the rep,
-- null for either of them.
-- The rep has it if it is on the van that serves the store or, for paper that was made without signal, on the van that the paper's seal names
-- (`rn_van_seals`). If no van serves the store, the rep has what is on no van. A driver has it if it is in the warehouse and on no load ticket. If
-- the distributor keeps no stock of a warehouse, nobody knows where it is, so either of them can bring it.
-- The page has the same rule: `whoHandsOver` in `visit/requests/arrivals.ts`.
create or replace function private.is_at_hand(special rn_special_orders, delivered boolean default null) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  by_either constant boolean := delivered is null or not exists (
    select from rn_stock_locations where distributor_id = special.distributor_id and kind = 'warehouse' and active);
begin
  return special.status = 'fulfilled' and special.refused_at is null and (
    (by_either or not delivered) and (special.van_id is not distinct from private.van_of(special.account_id)
      or exists (select from rn_stock_locations where id = special.van_id and territory_id = private.giving_territory(null, special.account_id)))
    or (by_either or delivered) and special.van_id is null and special.loaded_at is null
      and (delivered is true or private.is_driven_to(special.account_id)));
end $$;
