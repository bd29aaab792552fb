-- Locks a store's machines until the end of the transaction, so that people who change them at the same moment take turns.
create or replace function private.lock_machines(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('machines ' || store, 0)) $$;
