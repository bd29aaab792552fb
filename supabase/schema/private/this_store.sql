-- The store at which this transaction does something, for instance saves a call. It is null until `private.look_into` has found that the login may
-- work there.
-- Row rules ask about this store first: an act reads and writes so often that listing all stores of the login each time would take longer than the
-- rest of the act.
create or replace function private.this_store() returns uuid language sql stable parallel safe as $$
  select nullif(current_setting('fieldhand.store', true), '')::uuid $$;
