-- The territories that a working login runs or oversees itself.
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
