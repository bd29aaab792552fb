-- Which role may do what. Each row gives a role one capability, and no row takes one away.
create table rn_role_capabilities (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  role text not null check (role in ('distributor_admin', 'sales_manager', 'fieldhand', 'warehouse_manager', 'driver')),
  capability text not null check (capability in ('invoice', 'see_all_territories', 'report_all_territories', 'approve_special_order', 'approve_time_off', 'approve_spiff_change', 'approve_new_account', 'approve_term_change', 'approve_login_request', 'set_quotas', 'build_stock_order', 'pull_bulk', 'pull_orders', 'verify', 'deliver')),
  unique (distributor_id, role, capability)
);
call private.guard_figures('rn_role_capabilities');
alter table rn_role_capabilities enable row level security;

create policy reads on rn_role_capabilities for select using (
  distributor_id = (select private.my_distributor()) and (select private.manages()));
create policy adds on rn_role_capabilities for insert with check (private.check(
  distributor_id = (select private.administered()), 'Only a distributor admin sets what each role may do.'));
create policy removes on rn_role_capabilities for delete using (distributor_id = (select private.administered()));

create or replace trigger rn_role_capabilities_05_id before update of id on rn_role_capabilities for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for rows that give rights to logins. A row is only deleted once these logins have finished the act that they are in the middle of: each act
-- locks its login's row in `profiles` (`private.hold`).
create trigger rn_role_capabilities_10_acts before delete on rn_role_capabilities for each row execute function private.await_acts();
