-- Whoever does something to a store's machines waits for the others who do.
create or replace function private.lock_machines(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('machines ' || store, 0)) $$;
