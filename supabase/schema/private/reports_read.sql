-- Adds a row rule to a table with the history of earlier years (`rows_of`). Admins and people with the capability `report_all_territories` read all
-- rows, others those of their territories and stores.
create or replace procedure private.reports_read(rows_of regclass) language plpgsql as $$
begin
  execute format($rule$
    create policy reads on %s for select using (distributor_id = (select private.my_distributor()) and (
      (select private.is_admin() or rn_can('report_all_territories'))
      or territory_id = any ((select private.my_territories())::uuid[]) or account_id in (select * from private.my_accounts()))) $rule$, rows_of);
end $$;
