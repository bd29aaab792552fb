-- The document that an act is about. It is found whatever its caller may read of it, because what the act answers leaves that out. Each act on a
-- document asks for its store first.
create or replace function private.this_paper() returns uuid language sql stable parallel safe as $$
  select nullif(current_setting('fieldhand.paper', true), '')::uuid $$;
