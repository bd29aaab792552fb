-- The types that a store can have. In reports, a type with "independent" in its name makes the store an independent, and any other type a dealership.
create table rn_account_types (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  name text not null,
  sort integer not null default 0,
  unique (distributor_id, id),
  unique (distributor_id, name)
);
call private.guard_figures('rn_account_types');
alter table rn_account_types enable row level security;

create policy reads on rn_account_types for select using (
  (select private.works() or private.my_role() = 'warehouse_manager') and distributor_id = (select private.my_distributor()));
create policy adds on rn_account_types for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin can change the account types.'));
create policy changes on rn_account_types for update using (distributor_id = (select private.administered()));
create policy removes on rn_account_types for delete using (distributor_id = (select private.administered()));

create or replace trigger rn_account_types_05_id before update of id on rn_account_types for each row when (new.id <> old.id) execute function private.keep_id();
