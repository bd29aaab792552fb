-- The territories at whose stores the signed-in login may work: the one that it is on and those that it oversees, or all if its role has the
-- capability `see_all_territories`. Admins have all, too. Empty for logins that don't do a rep's work.
create or replace function private.worked_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
declare
  m record;
begin
  select * into m from private.me;
  return array (
    select id from territories
    where distributor_id = m.distributor_id and m.works
      and (m.sees_all or id = m.territory_id or id in (select scope_id from private.my_scopes where scope_kind = 'territory')));
end $$;
