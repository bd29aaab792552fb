-- Waits until nobody else is numbering a document of the distributor. The numbers have no gaps, so a document gets its own only once the transaction
-- before has ended. People get this lock in the order in which they have asked. The lock of a row would go to whoever happens to ask when it is free.
create or replace function private.await_number(distributor uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('number ' || distributor, 0)) $$;
