-- For functions that reckon with the stock of a van which their caller may not look at.
create or replace function private.stock_at(location uuid) returns setof private.stock
language sql stable security definer set search_path = public, pg_temp as $$
  select * from private.stock where location_id = location $$;
