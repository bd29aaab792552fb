-- What a place holds, for functions that compute with a van's stock even if their caller may not look at it.
create or replace function private.stock_at(location uuid) returns setof private.stock
language sql stable security definer set search_path = public, pg_temp as $$
  select * from private.stock where location_id = location $$;
