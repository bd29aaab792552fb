-- What somebody does to goods holds their distributor, as an act at a store holds its territory: a product goes before it or after it.
create or replace function private.hold(store uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
begin
  perform from profiles where id = auth.uid() for share;
  select territory_id into place from accounts where id = private.standing_store(store) for share;
  -- Whoever deleted it while this waited may have kept another one in its place.
  if not found then select territory_id into place from accounts where id = private.standing_store(store) for share; end if;
  perform pg_advisory_xact_lock_shared(hashtextextended('cash ' || coalesce(place, private.my_distributor()), 0));
end $$;
