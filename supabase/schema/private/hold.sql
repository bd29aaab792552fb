-- Begins an act: locks what decides about it, until it is over. The login keeps its rights, the store stays on its territory, and that territory's
-- weeks stay open or closed. Somebody who wants to change one of these waits, but other acts don't.
-- Without a store, or at one on no territory, the distributor is locked in place of the weeks. Somebody who deletes a product waits for all acts
-- (`private.await_presses`).
-- Each act calls this before it locks anything else. Functions that only read can't call it, because they may not lock anything.
create or replace function private.hold(store uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
begin
  perform from profiles where id = auth.uid() for share;
  select territory_id into place from accounts where id = private.standing_store(store) for share;
  -- While this waited, the store may have been deleted as the copy of another one: then the one that was kept is locked.
  if not found then select territory_id into place from accounts where id = private.standing_store(store) for share; end if;
  -- The lock on a territory's weeks is called `cash`. Whoever changes the weeks, or deletes a product, takes it by the same name.
  perform pg_advisory_xact_lock_shared(hashtextextended('cash ' || coalesce(place, private.my_distributor()), 0));
end $$;
