-- How far a login reaches: to `every store`, to the `stores` of its territories, to its `own stores`, or to none by itself.
-- Rules ask this first, since it costs less than a list.
create or replace function private.reach() returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (
    select case
      when is_store then 'own stores'
      when works and sees_all and (is_admin or not exists (select from accounts where distributor_id = m.distributor_id and territory_id is null)) then 'every store'
      when works then 'stores' end
    from private.me m);
end $$;
