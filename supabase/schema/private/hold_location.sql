-- Locks a place for a count: waits for movements that are being written there, and holds up new ones. Each of them refers to the row that is locked.
create or replace function private.hold_location(place uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- Somebody who signs for goods from this van takes this lock before the signature, and keeps it until the goods are off the van. So a count comes
  -- before both, or after both.
  perform private.lock_van(place);
  perform from rn_stock_locations where id = place and distributor_id = private.my_distributor() for update;
end $$;
