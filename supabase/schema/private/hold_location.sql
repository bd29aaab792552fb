-- Waits for the movements that are under way at a location and holds up others: each of them refers to its row.
create or replace function private.hold_location(place uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- Whoever signs for goods of a van has it from before their signature until the goods are off it.
  perform private.lock_van(place);
  perform from rn_stock_locations where id = place and distributor_id = private.my_distributor() for update;
end $$;
