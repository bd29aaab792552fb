-- The van that serves a store.
create or replace function private.van_of(store uuid) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return (select v.id from accounts a join rn_stock_locations v on v.territory_id = a.territory_id where a.id = store);
end $$;
