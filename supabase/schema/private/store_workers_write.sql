-- Adds a row rule to a table (`rows_of`) whose rows belong to stores, by their `account_id`: logins that may work at a store read and write its rows.
-- `outlives`: whether rows stay when their store is deleted. Only admins read and write them then.
create or replace procedure private.store_workers_write(rows_of regclass, outlives boolean default false) language plpgsql as $$
declare
  ours text := 'distributor_id = (select private.my_distributor())';
  here text := 'account_id = (select private.this_store())';
  worked text := 'account_id in (select * from private.worked_accounts())';
  admins text := 'distributor_id = (select private.administered())';
begin
  execute format('create policy store_workers on %s using (%s and (%s or %s or %s)) with check (private.check(%2$s and (%3$s or %6$s), %7$L))', rows_of,
    ours, here, case when outlives then admins else '(select private.reach()) = ''every store''' end, worked,
    case when outlives then admins || ' or ' || worked else worked end, 'That store is outside your reach.');
end $$;
