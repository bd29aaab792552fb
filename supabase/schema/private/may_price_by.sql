-- Under a list that its territory doesn't carry, a store's own login would read prices that are withheld from the rep.
create or replace function private.may_price_by(list text, territory uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.is_admin()
    or (select count(*) = 0 or bool_or(price_list_id::text = list) from rn_territory_price_lists where territory_id = territory);
end $$;
