-- Whoever sets something aside waits for the others who do, and then sees what is left.
create or replace function private.lock_shelf(distributor uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('shelf ' || distributor, 0)) $$;
