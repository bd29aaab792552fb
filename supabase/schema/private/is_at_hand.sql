-- Whether it lies with whoever hands over: on the van that serves its store, or in the building, on no ticket, for a driver. Without `delivered` either
-- will do. Without a warehouse what has come in is in one place for both: nobody knows which. What was sold without signal was on the van whose seal it
-- brings. The page has the same rule in `requests/known.ts`.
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
