-- The machines that this login may read, by the row rules of `rn_account_equipment`. It is a function because the row rules of `rn_stock_moves`,
-- which call it, are made before that table.
create or replace function private.my_machines() returns setof uuid language sql stable set search_path = public, pg_temp as $$
  select id from rn_account_equipment $$;
