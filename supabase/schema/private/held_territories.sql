-- The territory that the signed-in login is on, and those that it oversees. Territories that it only sees because of the capability
-- `see_all_territories` are left out. Empty for logins that don't do a rep's work.
create or replace function private.held_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
declare
  m record;
begin
  select * into m from private.me;
  return array (
    select id from territories
    where distributor_id = m.distributor_id and m.works
      and (id = m.territory_id or id in (select scope_id from private.my_scopes where scope_kind = 'territory')));
end $$;
