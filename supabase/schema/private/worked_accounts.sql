-- The stores at which the signed-in login may work, retired ones included: all stores of `private.worked_territories`. Stores on no territory are for
-- admins only.
create or replace function private.worked_accounts() returns setof uuid
language plpgsql stable security definer parallel restricted rows 100 set search_path = public, pg_temp as $$
declare
  m record;
begin
  select * into m from private.me;
  if m.works and m.sees_all then
    return query select id from accounts where distributor_id = m.distributor_id and (m.is_admin or territory_id is not null);
  elsif m.works then
    return query select id from accounts where distributor_id = m.distributor_id and territory_id = m.territory_id;
    return query
      select a.id from private.my_scopes s join accounts a on a.distributor_id = m.distributor_id and a.territory_id = s.scope_id
      where s.scope_kind = 'territory' and s.scope_id is distinct from m.territory_id;
  end if;
end $$;
