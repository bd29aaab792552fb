-- Whether the caller may give a store on this territory the price list `list`. Admins may choose any, others only a list that the territory carries.
-- A territory for which no lists are set carries all. With any other list, the store's own login would read prices that the rep may not see.
create or replace function private.may_price_by(list text, territory uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.is_admin()
    or (select count(*) = 0 or bool_or(price_list_id::text = list) from rn_territory_price_lists where territory_id = territory);
end $$;
