-- Lets only one transaction at a time set aside goods in a distributor's warehouse. Otherwise two could set aside the same units.
create or replace function private.lock_shelf(distributor uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('shelf ' || distributor, 0)) $$;
