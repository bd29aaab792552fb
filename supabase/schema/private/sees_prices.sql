create or replace function private.sees_prices() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.my_role() <> 'driver'
    or (select drivers_see_prices from rn_distributor_settings where distributor_id = private.my_distributor()) is not false;
end $$;
