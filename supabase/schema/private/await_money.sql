-- Locks a store's money until the transaction ends, so that people take turns who have its invoices signed, or say that its money was not kept.
create or replace function private.await_money(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('money ' || store, 0)) $$;
