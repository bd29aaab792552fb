-- Distributors, their territories and their logins: what each login may do, and which stores it reaches.

-- The functions below answer what the signed-in login may do, and which stores it reaches. Row rules call them as `(select private.x())`, and those
-- that return rows as `in (select * from private.x())`. So each runs once for a statement, and not for each row.
-- They are in plpgsql, because a connection keeps the plans of such functions. Planning them at each call would take longer than most reads.
-- Those that return rows are `parallel restricted`. Otherwise each parallel worker would make the whole list for itself, and short reads would lose
-- more time by that than long ones gain.
-- They read the views `private.me` and `private.my_scopes`, which are at the end of this file.

create function private.my_distributor() returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select distributor_id from private.me);
end $$;

create function private.my_role() returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select role from private.me);
end $$;

create function private.is_admin() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from private.me where is_admin);
end $$;

-- Whether the signed-in login may do a rep's work: reps, sales managers and admins may. Drivers, warehouse people and the logins of stores may not.
create function private.works() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from private.me where works);
end $$;

-- Whether the signed-in login is a sales manager or an admin.
create function private.manages() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from private.me where is_admin or role = 'sales_manager');
end $$;

create function private.is_store() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from private.me where is_store);
end $$;

-- The distributor that the signed-in login is an admin of; null if it is no admin.
create function private.administered() returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select distributor_id from private.me where is_admin);
end $$;

-- Whether the role of the signed-in login has a capability (`cap`), such as `invoice`. The roles `admin` and `super_admin` have all.
create function rn_can(cap text) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.me m
    where m.is_super
      or exists (select from rn_role_capabilities c where c.distributor_id = m.distributor_id and c.role = m.role and c.capability = cap)
      or exists (select from role_capabilities c where c.distributor_id = m.distributor_id and c.role = m.role and c.capability = cap));
end $$;

-- Whether the signed-in login has a capability (`cap`), such as `invoice`. Like `rn_can`, except that every admin may deliver and pull orders, even
-- if the role was not given these capabilities.
create function private.may(cap text) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return rn_can(cap) or cap in ('deliver', 'pull_orders') and private.is_admin();
end $$;

-- The territory that the signed-in login is on, and those that it oversees. Territories that it only sees because of the capability
-- `see_all_territories` are left out. Empty for logins that don't do a rep's work.
create function private.held_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
declare
  m record;
begin
  select * into m from private.me;
  return array (
    select id from territories
    where distributor_id = m.distributor_id and m.works
      and (id = m.territory_id or id in (select scope_id from private.my_scopes where scope_kind = 'territory')));
end $$;

-- The territories at whose stores the signed-in login may work: the one that it is on and those that it oversees, or all if its role has the
-- capability `see_all_territories`. Admins have all, too. Empty for logins that don't do a rep's work.
create function private.worked_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
declare
  m record;
begin
  select * into m from private.me;
  return array (
    select id from territories
    where distributor_id = m.distributor_id and m.works
      and (m.sees_all or id = m.territory_id or id in (select scope_id from private.my_scopes where scope_kind = 'territory')));
end $$;

-- The territories about which the signed-in login may read reports: those at whose stores it may work. Drivers and warehouse people may read about
-- all if their role has the capability `see_all_territories`, otherwise about none.
create function private.my_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  if private.works() then return private.worked_territories(); end if;
  return array (select t.id from private.me m join territories t on t.distributor_id = m.distributor_id where m.sees_all);
end $$;

-- The stores at which the signed-in login may work, retired ones included: all stores of `private.worked_territories`. Stores on no territory are for
-- admins only.
create function private.worked_accounts() returns setof uuid
language plpgsql stable security definer parallel restricted rows 100 set search_path = public, pg_temp as $$
declare
  m record;
begin
  select * into m from private.me;
  if m.works and m.sees_all then
    return query select id from accounts where distributor_id = m.distributor_id and (m.is_admin or territory_id is not null);
  elsif m.works then
    return query select id from accounts where distributor_id = m.distributor_id and territory_id = m.territory_id;
    return query
      select a.id from private.my_scopes s join accounts a on a.distributor_id = m.distributor_id and a.territory_id = s.scope_id
      where s.scope_kind = 'territory' and s.scope_id is distinct from m.territory_id;
  end if;
end $$;

-- The store at which this transaction does something, for instance saves a call. It is null until `private.look_into` has found that the login may
-- work there.
-- Row rules ask about this store first: an act reads and writes so often that listing all stores of the login each time would take longer than the
-- rest of the act.
create function private.this_store() returns uuid language sql stable parallel safe as $$
  select nullif(current_setting('fieldhand.store', true), '')::uuid $$;

-- Lets row rules know at which store this transaction does something (`private.this_store`), if the login may work there.
create function private.look_into(store uuid) returns void language plpgsql as $$
begin
  store := private.standing_store(store);
  if store is distinct from private.this_store() and store in (select * from private.worked_accounts()) then
    perform set_config('fieldhand.store', store::text, true);
  end if;
end $$;

-- An act first takes hold of what decides where it lands, then looks, then writes. Until it is over its login keeps its reach, its store its
-- territory, and that territory's weeks stay open or closed: whoever changes one of these waits. Acts take them before anything else and in this
-- order, and share them. What only reads can't: its transaction takes no locks.
create function private.hold(store uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
begin
  perform from profiles where id = auth.uid() for share;
  select territory_id into place from accounts where id = private.standing_store(store) for share;
  -- Whoever deleted it while this waited may have kept another one in its place.
  if not found then select territory_id into place from accounts where id = private.standing_store(store) for share; end if;
  perform pg_advisory_xact_lock_shared(hashtextextended('cash ' || place, 0));
end $$;

create function private.enter_store(store uuid) returns void language plpgsql as $$
begin
  if store is distinct from private.this_store() then
    perform private.hold(store);
    perform private.look_into(store);
  end if;
end $$;

-- For acts that nobody does who works no store.
create function private.work_store(store uuid) returns void language plpgsql as $$
begin
  perform private.enter_store(store);
  perform private.check(store = private.this_store(), 'That store is outside your reach.');
end $$;

-- Which stores the signed-in login reaches, in a word: `every store`, the `stores` of its territories, or the `own stores` of a store's login. Null
-- for others, such as drivers.
-- Row rules ask this first, since it costs less than a list of stores.
create function private.reach() returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (
    select case
      when is_store then 'own stores'
      when works and sees_all and (is_admin or not exists (select from accounts where distributor_id = m.distributor_id and territory_id is null)) then 'every store'
      when works then 'stores' end
    from private.me m);
end $$;

-- The stores that a store login reads: its home store, and those of the groups handed to it.
create function private.own_accounts() returns setof uuid
language plpgsql stable security definer parallel restricted rows 10 set search_path = public, pg_temp as $$
begin
  return query
    select a.id from private.me m join accounts a on a.distributor_id = m.distributor_id and a.id = m.dealer_id where m.is_store
    union
    select a.id from private.me m join accounts a on a.distributor_id = m.distributor_id
    where m.is_store and a.group_id in (select scope_id from private.my_scopes where scope_kind = 'group');
end $$;

-- All stores that the signed-in login reaches: those at which it may work, or, for a store's login, its own.
create function private.my_accounts() returns setof uuid
language plpgsql stable security definer parallel restricted rows 100 set search_path = public, pg_temp as $$
begin
  return query select * from private.worked_accounts();
  return query select * from private.own_accounts();
end $$;

-- The one store that a store login writes to.
create function private.my_home_store() returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select a.id from private.me m join accounts a on a.id = m.dealer_id and a.distributor_id = m.distributor_id where m.is_store);
end $$;

-- The price lists whose prices the signed-in login may read; null if it may read all. A territory for which no lists are set carries all of them, so
-- one such territory among the login's is enough for null.
create function private.my_price_lists() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  if private.is_admin() or private.my_role() = 'warehouse_manager' then return null; end if;
  if not private.works() then return '{}'; end if;
  return (
    select case when count(*) = count(l.id) then coalesce(array_agg(distinct l.price_list_id), '{}') end
    from unnest(private.worked_territories()) t (id)
    left join rn_territory_price_lists l on l.territory_id = t.id);
end $$;

-- The name of the person who has made a record, also if the caller may not read that person's login, and if the login was deleted. Null if the caller
-- is a store's login.
create function rn_person_name(p_id uuid) returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select p.name from private.me m join profiles p on p.distributor_id = m.distributor_id where p.id = p_id and not m.is_store),
    rn_gone_names() ->> p_id::text);
end $$;

-- The names of all logins that were deleted, by their ids. Pages still show them beside what these people have recorded.
create function rn_gone_names() returns jsonb
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select coalesce(jsonb_object_agg(g.id, g.name), '{}') from private.me m join private.gone_logins g using (distributor_id) where not m.is_store);
end $$;

-- Today where the distributor is: business days are never the UTC date.
create function private.today(distributor uuid) returns date
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return now() at time zone coalesce((select timezone from rn_distributor_settings where distributor_id = distributor), 'America/Denver');
end $$;

-- The week under which the work of a day is filed, named by the date on which it ends. The two days after that still belong to it: if weeks end on
-- Fridays, the work of a Sunday is filed under the Friday before.
create function private.pay_week(day date, distributor uuid) returns date
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
declare
  closes integer := coalesce((select week_ends_on from rn_distributor_settings where distributor_id = distributor), 5);
  late integer := (extract(dow from day)::integer - closes + 7) % 7;
begin
  return day - late + case when late > 2 then 7 else 0 end;
end $$;

create function private.has_begun(week date, distributor uuid) returns boolean language sql stable as $$
  select week - 6 <= private.today(distributor) $$;

-- Refuses a week in a mistyped year: no page would show again what is filed there.
create function private.check_year(week date, distributor uuid) returns void language plpgsql as $$
begin
  perform private.check((isfinite(week) and week > private.today(distributor) + 366) is not true,
    to_char(week, 'MM/DD/YYYY') || ' is more than a year ahead — check the year.');
  perform private.check((week < '2000-01-01') is not true, to_char(week, 'MM/DD/YYYY') || ' is long past — check the year.');
end $$;

-- Adds row rules to a table (`rows_of`), by which only admins write its rows. `refusal`: what others are told when they try to add a row.
create procedure private.admins_write(rows_of regclass, refusal text) language plpgsql as $$
begin
  execute format('create policy adds on %s for insert with check (private.check(distributor_id = (select private.administered()), %L))', rows_of, refusal);
  execute format('create policy changes on %s for update using (distributor_id = (select private.administered()))', rows_of);
  execute format('create policy removes on %s for delete using (distributor_id = (select private.administered()))', rows_of);
end $$;

-- Adds a row rule to a table (`rows_of`) whose rows belong to stores, by their `account_id`: logins that may work at a store read and write its rows.
-- `outlives`: whether rows stay when their store is deleted. Only admins read and write them then.
create procedure private.store_workers_write(rows_of regclass, outlives boolean default false) language plpgsql as $$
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

-- The distributors that use this database. No page can add or change one: the backend adds them when it starts (`backend/founder.ts`), or somebody
-- does it by hand.
create table distributors (
  id uuid primary key default gen_random_uuid(),
  name text not null
);

alter table distributors enable row level security;
create policy reads on distributors for select using (id = (select private.my_distributor()));

create table territories (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  name text not null check (name ~ '\S'),
  -- The first day of the territory's first check-in sheet, unless `rn_distributor_settings` has one day for all territories. Without it, that sheet
  -- would have only its last week, and leave out the weeks before.
  periods_began_on date
);
create unique index territories_name on territories (distributor_id, lower(name));

-- Trigger for territories without a `periods_began_on`: their first check-in sheet begins with the present week.
create function private.begin_periods() returns trigger language plpgsql as $$
begin
  new.periods_began_on := private.pay_week(private.today(new.distributor_id), new.distributor_id) - 6;
  return new;
end $$;
create trigger territories_10_periods before insert or update on territories
  for each row when (new.periods_began_on is null) execute function private.begin_periods();

-- Every login reads all territories of its distributor, because their names are on every list. So this table doesn't tell where a login works: the
-- stores that it can read do.
alter table territories enable row level security;
create policy reads on territories for select using (distributor_id = (select private.my_distributor()));
call private.admins_write('territories', 'Only a distributor admin can add a territory.');

-- The tables whose rows belong to a store or to a territory. `link`: the column that names it, `account_id` or `territory_id`. The tables are found
-- by this column, so those of later migrations are found, too.
-- Three kinds are left out: tables to which only the database adds rows; tables whose rows stay when the store or territory is deleted, and only lose
-- its id; and tables whose rows are deleted with a row that names it, too, as a call's lines are with their call.
create function private.tables_naming(link text) returns setof text language sql stable as $$
  select c.relname::text
  from pg_class c join pg_attribute a on a.attrelid = c.oid and a.attname = link
  where c.relnamespace = 'public'::regnamespace and c.relkind = 'r'
    and exists (select from pg_policy where polrelid = c.oid and polpermissive and polcmd in ('a', '*'))
    and not exists (
      select from pg_constraint k
      where k.conrelid = c.oid and k.contype = 'f' and (a.attnum = any (k.conkey) and k.confdeltype = 'n' or k.confdeltype = 'c' and exists (
        select from pg_attribute where attrelid = k.confrelid and attname = link)
        and (select bool_and(attnotnull) from pg_attribute where attrelid = c.oid and attnum = any (k.conkey))))
  order by 1 $$;

-- The tables whose rows don't keep their store or territory from being deleted. Nobody would miss most of them, so they are deleted with it. Others
-- have checks of their own: a store's calls and documents, a territory's stores and its van.
-- `link`: `account_id` for the tables of a store, `territory_id` for those of a territory.
create function private.goes_along(link text) returns text[] language sql immutable as $$
  select case link when 'account_id' then '{rn_account_products,rn_account_contacts,rn_account_employees,rn_account_spiff_columns,rn_spiff_rates,
      rn_planned_calls,rn_account_settings,rn_visits,rn_invoices}'
    else '{accounts,rn_stock_locations,rn_territory_settings,rn_territory_price_lists,rn_territory_counts,rn_calendar_notes}' end::text[] $$;

-- What somebody still needs of a store or a territory that is to be deleted: pairs of a table and its number of rows, such as
-- `[["rn_special_orders", 2]]`. `link`: the column that names it, `account_id` or `territory_id`.
--   - Requests count while they wait, and special orders until they are billed, declined, revoked or turned down.
--   - At a store, signed drafts (`signed_drafts`) and open calls that order something (`open_orders`) count, too. So do documents that a turned-in
--     check-in sheet has counted as sold, though they are void or unsigned by now (`turned_in_sales`).
--   - At a territory, rows that also name a store don't count.
create function private.still_needed(link text, id uuid) returns jsonb language plpgsql stable as $$
declare
  name text;
  columns text[];
  n integer;
  needed jsonb := '[]';
begin
  for name in select t from private.tables_naming(link) t where t <> all (private.goes_along(link)) loop
    columns := array(select attname from pg_attribute where attrelid = format('public.%I', name)::regclass);
    execute format('select count(*) from %I where %I = $1', name, link)
      || case when link = 'territory_id' and 'account_id' = any (columns) then ' and account_id is null' else '' end
      || case when name = 'rn_special_orders' then ' and invoiced_at is null and refused_at is null and status in (''requested'', ''approved'', ''fulfilled'')'
              when 'requested_at' = any (columns) then ' and status = ''requested''' else '' end
      into n using id;
    if n > 0 then needed := needed || jsonb_build_array(jsonb_build_array(name, n)); end if;
  end loop;
  if link = 'account_id' then
    select count(*) into n from rn_invoices where account_id = $2 and status = 'draft' and (signature is not null or signed_on_paper);
    if n > 0 then needed := needed || jsonb_build_array(jsonb_build_array('signed_drafts', n)); end if;
    select count(*) into n from rn_visits v
    where v.account_id = $2 and v.status = 'open' and exists (select from rn_visit_lines where visit_id = v.id and ordered > 0);
    if n > 0 then needed := needed || jsonb_build_array(jsonb_build_array('open_orders', n)); end if;
    select count(*) into n from rn_invoices where account_id = $2 and off_week is not null;
    if n > 0 then needed := needed || jsonb_build_array(jsonb_build_array('turned_in_sales', n)); end if;
  end if;
  return needed;
end $$;
-- Refuses to delete a store or a territory that somebody still needs (`private.still_needed`). `link`: the column that names it in other tables,
-- `account_id` or `territory_id`. `what`: the word for it in the message. Somebody who works on the database itself, without a login, is not refused.
create function private.refuse_needed(link text, id uuid, what text) returns void language plpgsql as $$
declare
  left_there text := (
    select string_agg(format('%s × %s', n ->> 1, replace(regexp_replace(n ->> 0, '^rn_', ''), '_', ' ')), ', ')
    from jsonb_array_elements(private.still_needed(link, id)) n where auth.uid() is not null);
begin
  perform private.check(left_there is null, format('This %s can''t go: %s exist only there.', what, left_there));
end $$;

-- Trigger that refuses to delete a territory that is in use. Its throw-away accounts are deleted with it, if they were never used.
create function private.keep_busy_territory() returns trigger language plpgsql as $$
declare
  own uuid[] := array (
    select a.id from accounts a join rn_account_settings s on s.account_id = a.id where a.territory_id = old.id and s.internal_kind is not null);
begin
  perform private.check(not exists (select from accounts where territory_id = old.id and id <> all (own)),
    'This territory still has accounts. Move them out first.');
  perform private.check(not exists (
    select from rn_visits where account_id = any (own) union all select from rn_payments where account_id = any (own)
    union all select from rn_account_equipment where account_id = any (own)),
    'This territory''s throw-away account has been used, so the territory stays. Rename it instead.');
  perform private.check(not exists (
    select from rn_stock_locations l
    where l.territory_id = old.id
      and (exists (select from rn_stock_moves where location_id = l.id)
        or exists (select from rn_stock_docs where l.id in (location_id, counterparty_location_id)))),
    'This territory''s van has stock on the books, so the territory stays. Rename it instead.');
  perform private.refuse_needed('territory_id', old.id, 'territory');
  delete from accounts where id = any (own);
  return old;
end $$;
create trigger rn_territories_10_busy before delete on territories for each row execute function private.keep_busy_territory();

create function private.drop_coverage() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from role_assignments where distributor_id = old.distributor_id and scope_kind = 'territory' and scope_id = old.id;
  return null;
end $$;
create trigger rn_territories_30_coverage after delete on territories for each row execute function private.drop_coverage();

-- One row for each login. Pages add and delete logins through the edge function `admin-users`.
create table profiles (
  id uuid primary key references auth.users on delete cascade,
  name text,
  email text not null,
  role text not null check (role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'warehouse_manager',
                                     'fieldhand', 'driver', 'manager', 'advisor', 'parts')),
  distributor_id uuid references distributors,
  territory_id uuid references territories on delete set null,
  -- The home store of a store's login. There is no foreign key: `private.keep_busy_account` refuses to delete a store that has logins.
  dealer_id uuid,
  emp_id text,
  retired_at timestamptz
);
create index on profiles (distributor_id, role);
create index on profiles (territory_id);
create index on profiles (dealer_id);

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

-- Pages may change the territory of a login, and nothing else: its role and its store decide what it may do, and it signs in with its e-mail address.
revoke insert, update, delete on profiles from authenticated;
grant update (territory_id) on profiles to authenticated;

-- A manager moves people between the territories it oversees itself, however many more it may see.
create function private.guard_placing() returns trigger language plpgsql as $$
declare
  own uuid[] := case when private.is_admin() then private.worked_territories() else private.held_territories() end;
begin
  perform private.check((old.territory_id <> all (own) or new.territory_id <> all (own)) is not true,
    'You can only place people on territories you oversee.');
  return new;
end $$;
create trigger rn_profiles_10_placing before update on profiles for each row
  when (private.from_page() and new.territory_id is distinct from old.territory_id) execute function private.guard_placing();

-- The names of logins that were deleted. `rn_gone_names` answers them.
create table private.gone_logins (
  id uuid primary key,
  distributor_id uuid not null references distributors on delete cascade,
  name text not null
);
create function private.keep_name() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into private.gone_logins values (old.id, old.distributor_id, coalesce(private.joined('', old.name), old.email))
  on conflict (id) do update set name = excluded.name;
  return null;
end $$;
create trigger rn_profiles_40_name after delete on profiles for each row when (old.distributor_id is not null) execute function private.keep_name();

-- Groups of stores, for instance those of one owner. A store's login can be given a group, and then reads all stores in it. Servatra, another program
-- on this database, renames and deletes groups.
create table account_groups (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  name text not null,
  parent_group_id uuid references account_groups,
  unique (distributor_id, name)
);

-- Logins that may add groups also read them. Otherwise they would not find a group that they have just added.
alter table account_groups enable row level security;
create policy reads on account_groups for select using (
  distributor_id = (select private.my_distributor())
  and ((select private.manages()) or (select private.may('manage_groups'))));
create policy adds on account_groups for insert with check (private.check(
  (select private.may('manage_groups')) and distributor_id = (select private.my_distributor()), 'Your login may not make account groups.'));

-- What a login oversees beyond its own territory or store: a further territory, or the stores of a group (`scope_kind`). A row counts only while the
-- login has this `role`. Rows stay when their login is deleted.
create table role_assignments (
  id uuid primary key default gen_random_uuid(),
  person_id uuid not null,
  person_name text,
  role text not null,
  scope_kind text not null check (scope_kind in ('territory', 'group')),
  scope_id uuid not null,
  distributor_id uuid not null references distributors,
  -- By default, today's date in the time zone where a day begins last. Pages look for rows that have begun by the date of the device, and would not
  -- find a new row that begins later.
  starts_on date not null default (now() at time zone 'Etc/GMT+12')::date,
  ends_on date
);
create index on role_assignments (person_id);
create index on role_assignments (distributor_id, scope_kind, scope_id);

-- Whether the caller may give the stores of a group (`through`) to a store's login (`person`), or take them away. The caller has to work at the
-- login's home store and at all stores of the group. With the capability `manage_groups`, the home store is enough. Distributor admins also need a
-- capability that lets them add such logins.
create function private.may_extend(person uuid, through uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.works()
    and (private.my_role() <> 'distributor_admin' or rn_can('manage_users') or rn_can('approve_login_request'))
    and exists (select from account_groups where id = through and distributor_id = private.my_distributor())
    and (rn_can('manage_groups')
      or not exists (select from accounts where group_id = through and id not in (select * from private.worked_accounts())))
    and exists (
      select from profiles
      where id = person and role in ('manager', 'advisor', 'parts') and dealer_id in (select * from private.worked_accounts()));
end $$;

-- Admins and sales managers read all rows of their distributor. Others read the rows of those logins that they can read: their own, and reps also
-- those of their stores.
alter table role_assignments enable row level security;
create policy reads on role_assignments for select using (
  distributor_id = (select private.my_distributor())
  and ((select private.manages()) or person_id in (select id from profiles)));
create policy adds on role_assignments for insert with check (
  case scope_kind
    when 'territory' then private.check(distributor_id = (select private.administered()),
      'Only a distributor admin sets the territories somebody oversees.')
    else private.check(private.may_extend(person_id, scope_id) and distributor_id = (select private.my_distributor()),
      'Your login may not give this login further stores.')
  end);
create policy removes on role_assignments for delete using (
  distributor_id = (select private.my_distributor())
  and case scope_kind when 'territory' then (select private.is_admin()) else private.may_extend(person_id, scope_id) end);

-- Whether the caller may work at every store that the login `p_id` reaches, now or from a later day on. If not, the caller can't make this login or
-- set its password: with the password, they could sign in as it, and see stores that they may not see.
create function rn_reaches_login(p_id uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.me m join profiles p on p.distributor_id = m.distributor_id
    where p.id = p_id and not exists (
      select from accounts a
      where a.distributor_id = p.distributor_id and a.id not in (select * from private.worked_accounts())
        and (case when p.dealer_id is null then a.territory_id = p.territory_id else a.id = p.dealer_id end
          or a.territory_id is not null and p.role = 'fieldhand' and exists (
            select from rn_role_capabilities c
            where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'see_all_territories')
          or exists (
            select from role_assignments s
            where s.person_id = p.id and s.role = p.role and s.scope_id in (a.territory_id, a.group_id)
              and coalesce(s.ends_on, 'infinity') >= private.today(p.distributor_id)))));
end $$;

-- Which role may do what. Each row gives a role one capability, and no row takes one away.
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
  distributor_id = (select private.my_distributor()) and (select private.manages()));
create policy adds on rn_role_capabilities for insert with check (private.check(
  distributor_id = (select private.administered()), 'Only a distributor admin sets what each role may do.'));
create policy removes on rn_role_capabilities for delete using (distributor_id = (select private.administered()));

-- The same for two capabilities that Servatra, another program on this database, uses as well.
create table role_capabilities (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  role text not null check (role in ('distributor_admin', 'sales_manager', 'fieldhand', 'warehouse_manager', 'driver')),
  capability text not null check (capability in ('manage_users', 'manage_groups')),
  unique (distributor_id, role, capability)
);

alter table role_capabilities enable row level security;
create policy reads on role_capabilities for select using (
  distributor_id = (select private.my_distributor()) and (select private.manages()));
create policy adds on role_capabilities for insert with check (private.check(
  distributor_id = (select private.administered()), 'Only a distributor admin sets what each role may do.'));
create policy removes on role_capabilities for delete using (distributor_id = (select private.administered()));

-- The signed-in login. There is no row if it is retired or has no distributor, so it has no rights then.
-- `works`: whether it may do a rep's work. `is_store`: whether it is the login of a store, which is its `dealer_id`. `sees_all`: whether it sees all
-- territories.
create view private.me as
select id, distributor_id, role, territory_id, dealer_id,
       role in ('admin', 'super_admin') as is_super,
       role in ('admin', 'super_admin', 'distributor_admin') as is_admin,
       role in ('admin', 'super_admin', 'distributor_admin', 'sales_manager', 'fieldhand') as works,
       role in ('manager', 'advisor', 'parts') as is_store,
       role in ('admin', 'super_admin', 'distributor_admin') or exists (
         select from rn_role_capabilities c
         where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'see_all_territories') as sees_all
from profiles p
where id = (select auth.uid()) and distributor_id is not null and retired_at is null;

-- What the signed-in login oversees today beyond its own territory or store: further territories and groups of stores. Rows of `role_assignments`
-- that were written for another role than it has now don't count.
create view private.my_scopes as
select a.scope_kind, a.scope_id
from private.me m
join role_assignments a on a.person_id = m.id and a.role = m.role and a.distributor_id = m.distributor_id
where private.today(m.distributor_id) between a.starts_on and coalesce(a.ends_on, 'infinity');

-- Trigger for rows that give rights to logins. A row is only deleted once these logins have finished the act that they are in the middle of: each act
-- locks its login's row in `profiles` (`private.hold`).
create function private.await_acts() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  gone constant jsonb := to_jsonb(old);
begin
  perform from profiles
  where id = (gone ->> 'person_id')::uuid or not gone ? 'person_id' and distributor_id = old.distributor_id and role = old.role
  order by id for no key update;
  return old;
end $$;
create trigger role_assignments_10_acts before delete on role_assignments for each row execute function private.await_acts();
create trigger rn_role_capabilities_10_acts before delete on rn_role_capabilities for each row execute function private.await_acts();
