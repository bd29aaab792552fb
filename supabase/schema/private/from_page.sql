-- Whether a statement runs with the rights of a person who is signed in, as the requests of pages do. Triggers that guard a table only check such
-- writes, and let functions pass that run with their owner's rights (`security definer`).
create or replace function private.from_page() returns boolean language sql stable parallel safe as $$
  select current_user = 'authenticated' $$;
