-- The machines at the stores this login works, by the rules of their own table, which comes later.
create or replace function private.my_machines() returns setof uuid language sql stable set search_path = public, pg_temp as $$
  select id from rn_account_equipment $$;
