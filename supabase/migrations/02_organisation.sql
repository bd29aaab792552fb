-- The tenant, its territories, its logins, what each login may do, and how far it reaches.

-- Reach: what the signed-in login holds. Row rules ask so that a helper runs once a statement and long reads stay parallel:
--   territory_id = any ((select private.my_territories())::uuid[])
--   case when (select private.is_admin()) then distributor_id = (select private.my_distributor())
--        else account_id in (select * from private.my_accounts()) end
-- The helpers are in plpgsql, whose plans a session keeps: planned anew each time they would cost more than most reads.
-- They stand on `private.me` and `private.my_scopes`, below beside `profiles` and `role_assignments`.

create function private.my_distributor() returns uuid
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return (select distributor_id from private.me);
end $$;

create function private.my_role() returns text
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return (select role from private.me);
end $$;

create function private.is_admin() returns boolean
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return exists (select from private.me where is_admin);
end $$;

create function private.works() returns boolean
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return exists (select from private.me where works);
end $$;

create function private.is_store() returns boolean
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return exists (select from private.me where is_store);
end $$;

create function rn_can(cap text) returns boolean
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return exists (
    select from private.me m
    where m.is_super
      or exists (select from public.rn_role_capabilities c where c.distributor_id = m.distributor_id and c.role = m.role and c.capability = cap)
      or exists (select from public.role_capabilities c where c.distributor_id = m.distributor_id and c.role = m.role and c.capability = cap));
end $$;

-- As `rn_can`; an admin role also delivers and pulls orders, whatever the grid says.
create function private.may(cap text) returns boolean
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return public.rn_can(cap) or cap in ('deliver', 'pull_orders') and private.is_admin();
end $$;

-- The territories that a working login runs or oversees itself.
create function private.held_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return array (
    select t.id
    from private.me m
    join public.territories t on t.distributor_id = m.distributor_id
    where m.works and (t.id = m.territory_id or t.id in (select scope_id from private.my_scopes where scope_kind = 'territory')));
end $$;

-- The territories in reach. With `see_all_territories` a warehouse or driver login reaches them too, but to read only:
-- rules for writing ask `private.works()` as well.
create function private.my_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  if private.is_admin() or public.rn_can('see_all_territories') then
    return array (select id from public.territories where distributor_id = (select private.my_distributor()));
  end if;
  return private.held_territories();
end $$;

-- The stores in reach, retired ones included.
create function private.my_accounts() returns setof uuid
language plpgsql stable security definer parallel safe set search_path = '' as $$
declare
  me record;
  reach uuid[];
begin
  select * into me from private.me;
  if me.is_admin then
    return query select id from public.accounts where distributor_id = me.distributor_id;
  elsif me.works then
    reach := private.my_territories();
    return query select id from public.accounts where distributor_id = me.distributor_id and territory_id = any (reach);
  elsif me.is_store then
    return query select id from public.accounts where distributor_id = me.distributor_id
      and (id = me.dealer_id or group_id in (select scope_id from private.my_scopes where scope_kind = 'group'));
  end if;
end $$;

-- The one store that a store login writes to.
create function private.my_home_store() returns uuid
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return (select a.id from private.me m join public.accounts a on a.id = m.dealer_id and a.distributor_id = m.distributor_id where m.is_store);
end $$;

-- The price lists whose prices this login reads; null = all. One territory in reach that names no list opens all.
create function private.my_price_lists() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  if private.is_admin() or private.my_role() = 'warehouse_manager' then return null; end if;
  if not private.works() then return '{}'; end if;
  return (
    select case when count(*) = count(l.id) then coalesce(array_agg(distinct l.price_list_id), '{}') end
    from unnest(private.my_territories()) t (id)
    left join public.rn_territory_price_lists l on l.territory_id = t.id);
end $$;

-- A name for records whose author the caller cannot read.
create function rn_person_name(p_id uuid) returns text
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return (select p.name from private.me m join public.profiles p on p.distributor_id = m.distributor_id where p.id = p_id and not m.is_store);
end $$;

-- Today where the distributor is: business days are never the UTC date.
create function private.today(distributor uuid) returns date
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return now() at time zone coalesce((select timezone from public.rn_distributor_settings where distributor_id = distributor), 'America/Denver');
end $$;

-- The week ending that work of a day is booked under: up to two days late it still belongs to the week just closed.
create function private.pay_week(day date, distributor uuid) returns date
language plpgsql stable security definer parallel safe set search_path = '' as $$
declare
  closes integer := coalesce((select week_ends_on from public.rn_distributor_settings where distributor_id = distributor), 5);
  late integer := (extract(dow from day)::integer - closes + 7) % 7;
begin
  return day - late + case when late > 2 then 7 else 0 end;
end $$;

-- Made outside the application; nobody writes them here.
create table distributors (
  id uuid primary key default gen_random_uuid(),
  name text not null
);

alter table distributors enable row level security;
create policy reads on distributors for select using (id = (select private.my_distributor()));

create table territories (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  name text not null check (name ~ '\S')
);
create unique index territories_name on territories (distributor_id, lower(name));

-- Every login reads all of them: the names are on every list. What a login works on is told by the stores it can read.
alter table territories enable row level security;
create policy reads on territories for select using (distributor_id = (select private.my_distributor()));
create policy adds on territories for insert with check (private.check(
  (select private.is_admin()) and distributor_id = (select private.my_distributor()), 'Only a distributor admin can add a territory.'));
create policy changes on territories for update using ((select private.is_admin()) and distributor_id = (select private.my_distributor()));
create policy removes on territories for delete using ((select private.is_admin()) and distributor_id = (select private.my_distributor()));

create function private.keep_busy_territory() returns trigger language plpgsql as $$
begin
  if exists (select from accounts where territory_id = old.id) then
    raise exception 'This territory still has accounts. Move them out first.';
  end if;
  if exists (
    select from rn_stock_locations l
    where l.territory_id = old.id
      and (exists (select from rn_stock_moves where location_id = l.id)
        or exists (select from rn_stock_docs where l.id in (location_id, counterparty_location_id)))) then
    raise exception 'This territory''s van has stock on the books, so the territory stays. Rename it instead.';
  end if;
  return old;
end $$;
create trigger rn_territories_10_busy before delete on territories for each row execute function private.keep_busy_territory();

create function private.drop_coverage() returns trigger
language plpgsql security definer set search_path = '' as $$
begin
  delete from public.role_assignments where distributor_id = old.distributor_id and scope_kind = 'territory' and scope_id = old.id;
  return null;
end $$;
create trigger rn_territories_30_coverage after delete on territories for each row execute function private.drop_coverage();

-- One row per login, made and removed by the function `admin-users`.
create table profiles (
  id uuid primary key references auth.users on delete cascade,
  name text,
  email text not null,
  role text not null check (role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'warehouse_manager',
                                     'fieldhand', 'driver', 'manager', 'advisor', 'parts')),
  distributor_id uuid references distributors,
  territory_id uuid references territories on delete set null,
  -- A store login's home store. No key: a store with logins is kept by its own guard.
  dealer_id uuid,
  emp_id text,
  retired_at timestamptz
);
create index profiles_distributor on profiles (distributor_id, role);
create index profiles_territory on profiles (territory_id);
create index profiles_dealer on profiles (dealer_id);

-- The signed-in login while it holds anything: one that is retired or has no distributor is not here.
create view private.me as
select id, distributor_id, role, territory_id, dealer_id,
       role in ('admin', 'super_admin') as is_super,
       role in ('admin', 'super_admin', 'distributor_admin') as is_admin,
       role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'fieldhand') as works,
       role in ('manager', 'advisor', 'parts') as is_store
from profiles
where id = (select auth.uid()) and distributor_id is not null and retired_at is null;

alter table profiles enable row level security;
create policy reads on profiles for select using (
  id = (select auth.uid())
  or distributor_id = (select private.my_distributor()) and case (select private.my_role())
    when 'admin' then true
    when 'super_admin' then true
    when 'distributor_admin' then role not in ('admin', 'super_admin')
    when 'sales_manager' then role not in ('admin', 'super_admin', 'distributor_admin')
    when 'fieldhand' then dealer_id in (select * from private.my_accounts())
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

-- Role, scope and address of a login decide what it may do: pages write its territory and nothing else.
revoke insert, update, delete on profiles from authenticated;
grant update (territory_id) on profiles to authenticated;

-- A manager moves people between the territories it oversees itself, however many more it may see.
create function private.guard_placing() returns trigger language plpgsql as $$
declare
  own uuid[];
begin
  if private.from_page() and new.territory_id is distinct from old.territory_id then
    own := case when private.is_admin() then private.my_territories() else private.held_territories() end;
    if old.territory_id <> all (own) or new.territory_id <> all (own) then
      raise exception 'You can only place people on territories you oversee.';
    end if;
  end if;
  return new;
end $$;
create trigger rn_profiles_10_placing before update on profiles for each row execute function private.guard_placing();

-- Several stores under one roof. The sibling product renames and removes them.
create table account_groups (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  name text not null,
  parent_group_id uuid references account_groups,
  unique (distributor_id, name)
);

-- Whoever makes a group reads it back.
alter table account_groups enable row level security;
create policy reads on account_groups for select using (
  distributor_id = (select private.my_distributor())
  and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager' or (select private.may('manage_groups'))));
create policy adds on account_groups for insert with check (private.check(
  (select private.may('manage_groups')) and distributor_id = (select private.my_distributor()), 'Your login may not make account groups.'));

-- What a login oversees beyond its own territory or store. A row outlives the login it names.
create table role_assignments (
  id uuid primary key default gen_random_uuid(),
  person_id uuid not null,
  person_name text,
  role text not null,
  scope_kind text not null check (scope_kind in ('territory', 'group')),
  scope_id uuid not null,
  distributor_id uuid not null references distributors,
  -- A day that has begun everywhere: pages read their new rows back by the device's own date.
  starts_on date not null default (now() at time zone 'Etc/GMT+12')::date,
  ends_on date
);
create index role_assignments_person on role_assignments (person_id);
create index role_assignments_scope on role_assignments (distributor_id, scope_kind, scope_id);

-- What the signed-in login oversees today. Rows written for a role that it no longer has grant nothing.
create view private.my_scopes as
select a.scope_kind, a.scope_id
from private.me m
join role_assignments a on a.person_id = m.id and a.role = m.role and a.distributor_id = m.distributor_id
where private.today(m.distributor_id) between a.starts_on and coalesce(a.ends_on, 'infinity');

-- May the caller, who could issue this store login, also give it the stores of this group?
create function private.may_extend(person uuid, through uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = '' as $$
begin
  return private.works()
    and (private.my_role() <> 'distributor_admin' or public.rn_can('manage_users') or public.rn_can('approve_login_request'))
    and exists (select from public.account_groups where id = through and distributor_id = private.my_distributor())
    and exists (
      select from public.profiles
      where id = person and role in ('manager', 'advisor', 'parts') and dealer_id in (select * from private.my_accounts()));
end $$;

-- Below a manager everybody reads the rows of the logins that it can read: its own, and a rep those of its stores.
alter table role_assignments enable row level security;
create policy reads on role_assignments for select using (
  distributor_id = (select private.my_distributor())
  and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager' or person_id in (select id from profiles)));
create policy adds on role_assignments for insert with check (
  case scope_kind
    when 'territory' then private.check((select private.is_admin()) and distributor_id = (select private.my_distributor()),
      'Only a distributor admin sets the territories somebody oversees.')
    else private.check(private.may_extend(person_id, scope_id) and distributor_id = (select private.my_distributor()),
      'Your login may not give this login further stores.')
  end);
create policy removes on role_assignments for delete using (
  distributor_id = (select private.my_distributor())
  and case scope_kind when 'territory' then (select private.is_admin()) else private.may_extend(person_id, scope_id) end);

-- Which role may do what. A row grants, nothing denies.
create table rn_role_capabilities (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  role text not null check (role in ('distributor_admin', 'sales_manager', 'fieldhand', 'warehouse_manager', 'driver')),
  capability text not null check (capability in (
    'invoice', 'see_all_territories', 'report_all_territories', 'approve_special_order', 'approve_time_off', 'approve_spiff_change',
    'approve_new_account', 'approve_term_change', 'approve_login_request', 'set_quotas', 'build_stock_order', 'pull_bulk', 'pull_orders',
    'verify', 'deliver')),
  unique (distributor_id, role, capability)
);

alter table rn_role_capabilities enable row level security;
create policy reads on rn_role_capabilities for select using (
  distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager'));
create policy adds on rn_role_capabilities for insert with check (private.check(
  (select private.is_admin()) and distributor_id = (select private.my_distributor()), 'Only a distributor admin sets what each role may do.'));
create policy removes on rn_role_capabilities for delete using (
  (select private.is_admin()) and distributor_id = (select private.my_distributor()));

-- The same for the two capabilities that the sibling product applies as well.
create table role_capabilities (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  role text not null check (role in ('distributor_admin', 'sales_manager', 'fieldhand', 'warehouse_manager', 'driver')),
  capability text not null check (capability in ('manage_users', 'manage_groups')),
  unique (distributor_id, role, capability)
);

alter table role_capabilities enable row level security;
create policy reads on role_capabilities for select using (
  distributor_id = (select private.my_distributor()) and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager'));
create policy adds on role_capabilities for insert with check (private.check(
  (select private.is_admin()) and distributor_id = (select private.my_distributor()), 'Only a distributor admin sets what each role may do.'));
create policy removes on role_capabilities for delete using (
  (select private.is_admin()) and distributor_id = (select private.my_distributor()));
