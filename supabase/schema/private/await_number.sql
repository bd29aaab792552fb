-- Documents are numbered without a gap, so everybody waits until those before are through. In turn: a row would go to whoever happens to ask
-- when it is free.
create or replace function private.await_number(distributor uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('number ' || distributor, 0)) $$;
