-- The dealers whose sales the caller may read, by the row rules of `rn_history_products`.
create or replace function private.dealers_read() returns table (territory_code text, dealer_name text) language sql stable as $$
  select distinct coalesce(territory_code, ''), dealer_name from rn_history_products $$;
