-- The store that the act under way is at, once the login was found to work it. Rules ask about it first: an act reads and writes so often that
-- listing all stores each time would take longer than the rest of it.
create or replace function private.this_store() returns uuid language sql stable parallel safe as $$
  select nullif(current_setting('fieldhand.store', true), '')::uuid $$;
