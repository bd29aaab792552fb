-- Locks the prices of a store's shelf until the end of the transaction, so that people who change them take turns. The store's own row can't be the
-- lock: other functions share a lock on it, and two of them would wait for each other.
create or replace function private.lock_prices(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('prices ' || store, 0)) $$;
