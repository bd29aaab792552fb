-- As `rn_role_capabilities`, for two capabilities that Servatra, another program on this database, uses as well.
create table role_capabilities (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  role text not null check (role in ('distributor_admin', 'sales_manager', 'fieldhand', 'warehouse_manager', 'driver')),
  capability text not null check (capability in ('manage_users', 'manage_groups')),
  unique (distributor_id, role, capability)
);
call private.guard_figures('role_capabilities');
alter table role_capabilities enable row level security;

create policy reads on role_capabilities for select using (
  distributor_id = (select private.my_distributor()) and (select private.manages()));
create policy adds on role_capabilities for insert with check (private.check(
  distributor_id = (select private.administered()), 'Only a distributor admin sets what each role may do.'));
create policy removes on role_capabilities for delete using (distributor_id = (select private.administered()));

create or replace trigger rn_role_capabilities_05_id before update of id on role_capabilities for each row when (new.id <> old.id) execute function private.keep_id();
