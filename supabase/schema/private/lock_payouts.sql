-- Lets only one transaction at a time write a store's payouts, so that each sees what the one before has written.
create or replace function private.lock_payouts(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('payouts ' || store, 0)) $$;
