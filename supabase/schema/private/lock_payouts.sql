-- Whoever writes what a store pays waits for those who are at it, and then sees what stands.
create or replace function private.lock_payouts(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('payouts ' || store, 0)) $$;
