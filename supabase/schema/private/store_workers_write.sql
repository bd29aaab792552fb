-- and what belongs to a store, by its `account_id`, is read and written by whoever works the store. Rows that outlive it are the admins' then.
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
