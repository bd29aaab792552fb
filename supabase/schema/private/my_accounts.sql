-- All stores that the signed-in login reaches: those at which it may work, or, for a store's login, its own.
create or replace function private.my_accounts() returns setof uuid
language plpgsql stable security definer parallel restricted rows 100 set search_path = public, pg_temp as $$
begin
  return query select * from private.worked_accounts();
  return query select * from private.own_accounts();
end $$;
