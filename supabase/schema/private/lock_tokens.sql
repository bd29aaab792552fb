-- Of two values at once the second takes the place of the first in the rates and in the grid.
create or replace function private.lock_tokens(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('tokens ' || store, 0)) $$;
