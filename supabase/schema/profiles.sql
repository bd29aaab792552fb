-- One row for each login. Pages add and delete logins through the edge function `admin-users`.
create table profiles (
  id uuid not null references auth.users on delete cascade primary key,
  name text,
  email text not null,
  role text not null check (role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'warehouse_manager', 'fieldhand', 'driver', 'manager', 'advisor', 'parts')),
  distributor_id uuid references distributors,
  territory_id uuid,
  -- The home store of a store's login. There is no foreign key: `private.keep_busy_account` refuses to delete a store that has logins.
  dealer_id uuid,
  emp_id text,
  retired_at timestamptz,
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete set null (territory_id)
);
call private.guard_figures('profiles');
alter table profiles enable row level security;

create policy reads on profiles for select using (
  id = (select auth.uid())
  or distributor_id = (select private.my_distributor()) and case (select private.my_role())
    when 'admin' then true
    when 'super_admin' then true
    when 'distributor_admin' then role not in ('admin', 'super_admin')
    when 'sales_manager' then role not in ('admin', 'super_admin', 'distributor_admin')
    when 'fieldhand' then dealer_id in (select * from private.worked_accounts())
    else false
  end);
create policy places on profiles for update using (
  distributor_id = (select private.my_distributor()) and case (select private.my_role())
    when 'admin' then true
    when 'super_admin' then true
    when 'distributor_admin' then role not in ('admin', 'super_admin')
    when 'sales_manager' then id = (select auth.uid()) or role = 'fieldhand'
    else false
  end);

create index on profiles (distributor_id, role);
create index on profiles (territory_id);
create index on profiles (dealer_id);

create or replace trigger rn_profiles_05_id before update of id on profiles for each row when (new.id <> old.id) execute function private.keep_id();

-- Managers may only move people between territories that they oversee themselves, even if they may see others. Admins may use all.
create trigger rn_profiles_10_placing before update on profiles for each row
  when (private.from_page() and new.territory_id is distinct from old.territory_id) execute function private.guard_placing();
create trigger rn_profiles_40_name after delete on profiles for each row when (old.distributor_id is not null) execute function private.keep_name();

-- Who is signed in may: select, update (territory_id)
