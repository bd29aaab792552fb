-- Whoever writes how a store's lines are priced takes turns there. Not by the store's row: acts share it, and two of them would wait for each other.
create or replace function private.lock_prices(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('prices ' || store, 0)) $$;
