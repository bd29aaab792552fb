-- Groups of stores, for instance those of one owner. A store's login can be given a group, and then reads all stores in it. Servatra, another program
-- on this database, renames and deletes groups.
create table account_groups (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  name text not null,
  parent_group_id uuid,
  unique (distributor_id, id),
  unique (distributor_id, name),
  foreign key (distributor_id, parent_group_id) references account_groups(distributor_id, id)
);
call private.guard_figures('account_groups');

-- Logins that may add groups also read them. Otherwise they would not find a group that they have just added.
alter table account_groups enable row level security;

create policy reads on account_groups for select using (
  distributor_id = (select private.my_distributor())
  and ((select private.manages()) or (select private.may('manage_groups'))));
create policy adds on account_groups for insert with check (private.check(
  (select private.may('manage_groups')) and distributor_id = (select private.my_distributor()), 'Your login may not make account groups.'));

create or replace trigger rn_account_groups_05_id before update of id on account_groups for each row when (new.id <> old.id) execute function private.keep_id();
