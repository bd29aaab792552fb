-- Two who sign for invoices of a store, or say that its money was not kept, take turns.
create or replace function private.await_money(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('money ' || store, 0)) $$;
