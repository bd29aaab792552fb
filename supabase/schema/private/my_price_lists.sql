-- The price lists whose prices the signed-in login may read; null if it may read all. A territory for which no lists are set carries all of them, so
-- one such territory among the login's is enough for null.
create or replace function private.my_price_lists() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  if private.is_admin() or private.my_role() = 'warehouse_manager' then return null; end if;
  if not private.works() then return '{}'; end if;
  return (
    select case when count(*) = count(l.id) then coalesce(array_agg(distinct l.price_list_id), '{}') end
    from unnest(private.worked_territories()) t (id)
    left join rn_territory_price_lists l on l.territory_id = t.id);
end $$;
