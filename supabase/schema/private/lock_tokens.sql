-- Lets only one transaction at a time set what tokens are worth at a store. If two people do so at once, the second value replaces the first one
-- everywhere: among the rates, and in the columns of the incentive grid.
create or replace function private.lock_tokens(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('tokens ' || store, 0)) $$;
