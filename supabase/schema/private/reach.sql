-- Which stores the signed-in login reaches, in a word: `every store`, the `stores` of its territories, or the `own stores` of a store's login. Null
-- for others, such as drivers.
-- Row rules ask this first, since it costs less than a list of stores.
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
