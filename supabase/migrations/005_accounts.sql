-- Stores: the account itself, how the distributor deals with it, and its people.

-- A store's name in the form in which names are compared: in lower case, and with single blanks. `norm` in `public/session/names.ts` does the same
-- for pages.
create function norm_account_name(text) returns text language sql immutable parallel safe as $$
  select lower(btrim(regexp_replace($1, '[\t-\r \u00a0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000\ufeff]+', ' ', 'g'))) $$;

-- The stores. A retired one (`archived_at`) is off the route, but can still be read, and counts in reports.
create table accounts (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  name text not null check (name ~ '\S'),
  territory_id uuid references territories on delete restrict,
  group_id uuid references account_groups on delete set null,
  archived_at timestamptz,
  archived_by uuid
);
create unique index accounts_name_uniq on accounts (distributor_id, norm_account_name(name));
create index on accounts (distributor_id, territory_id);
create index on accounts (group_id);

create function private.may_add_store(distributor uuid, territory uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce(distributor = private.my_distributor()
    and (territory = any (private.worked_territories()) or territory is null and private.is_admin()), false);
end $$;

alter table accounts enable row level security;
-- This rule asks for the row's own territory, and not for `private.worked_accounts`. When an insert returns its new row, the rule is checked before a
-- function could find that row.
create policy reads on accounts for select using (distributor_id = (select private.my_distributor()) and (
  territory_id = any ((select private.worked_territories())::uuid[])
  or (select private.is_admin() or private.my_role() = 'warehouse_manager')
  or id in (select * from private.own_accounts())));
create policy adds on accounts for insert with check (private.check(private.may_add_store(distributor_id, territory_id),
  'You can only add accounts on your own territories.'));
create policy changes on accounts for update
  using (distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) and territory_id is null or territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) and territory_id is null or territory_id = any ((select private.worked_territories())::uuid[])),
    'That territory is outside your reach.'));
create policy removes on accounts for delete using (distributor_id = (select private.administered()));

-- Trigger that decides what a page may change about a store. Reps may rename their stores. Only admins may move a store to another territory, retire
-- it or restore it.
create function private.guard_account() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check((new.distributor_id <> old.distributor_id) is not true, 'An account stays with its distributor.');
  perform private.check(tg_op = 'INSERT' or new.territory_id is not distinct from old.territory_id or private.is_admin(),
    'Only a distributor admin can move an account to another territory.');
  perform private.check(new.archived_at is not distinct from old.archived_at or private.is_admin(),
    'Only a distributor admin can retire or restore an account.');
  new.archived_by := case
    when new.archived_at is null then null
    when new.archived_at is distinct from old.archived_at then auth.uid()
    else old.archived_by end;
  -- Through a group, further logins reach the store. So only logins that manage groups may put a store into one or take it out, and nobody may move
  -- it from one group straight to another. If that is refused, an update writes and returns no row, and a new store gets no group.
  if new.group_id is distinct from old.group_id and not (private.may('manage_groups') and (new.group_id is null
      or old.group_id is null and exists (select from account_groups where id = new.group_id and distributor_id = new.distributor_id))) then
    if tg_op = 'UPDATE' then return null; end if;
    new.group_id := null;
  end if;
  return new;
end $$;
create trigger rn_accounts_10_columns before insert or update on accounts
  for each row when (private.from_page()) execute function private.guard_account();

-- Groups of stores, each with its stores and with the logins that see these through the group (`home`: a login's own store). `p_group`: answers this
-- group. `p_person`: answers the groups that this login was given. `managed`: whether the caller may put stores into groups and take them out.
-- The answer has all stores of a group, also those at which the caller may not work: who gives these stores to a login has to know all of them.
create function rn_groups_seen(p_group uuid default null, p_person uuid default null) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  ours constant uuid := private.my_distributor();
begin
  return (
    with login as (
      select distinct s.scope_id, p.id, p.dealer_id, coalesce(private.joined('', p.name), p.email) as name
      from role_assignments s join profiles p on p.id = s.person_id and p.role = s.role and p.distributor_id = s.distributor_id
      where s.distributor_id = ours and s.scope_kind = 'group' and p.retired_at is null
        and private.today(ours) between s.starts_on and coalesce(s.ends_on, 'infinity')
    )
    select coalesce(jsonb_agg(jsonb_build_object('id', g.id, 'name', g.name, 'managed', private.may('manage_groups'),
      'stores', (select coalesce(jsonb_agg(jsonb_build_object('id', id, 'name', name) order by name), '[]') from accounts where group_id = g.id),
      'logins', (select coalesce(jsonb_agg(jsonb_build_object('name', name, 'home', dealer_id) order by name), '[]') from login where scope_id = g.id))
      order by g.name), '[]')
    from account_groups g
    where g.distributor_id = ours and (private.manages() or private.may('manage_groups'))
      and (g.id = p_group or g.id in (select scope_id from login where id = p_person)));
end $$;

-- Gives a store's login (`p_person`) the stores of the group `p_group`. If there is no such group yet, it is made, with the name `p_name`. Everything
-- is done, or nothing.
-- `p_stores`: all stores that the group is to have then, as the caller has seen them. Those that are in no group yet are put into it. If the group
-- has others by now, this is refused.
create function rn_group_hand(p_person uuid, p_group uuid, p_name text, p_stores uuid[]) returns void language plpgsql as $$
declare
  changed constant text := 'The groups of these stores have changed since you read them. Look at them again.';
  joining integer;
  joined integer;
begin
  perform private.hold();
  perform pg_advisory_xact_lock(hashtextextended('group ' || p_group, 0));
  if not exists (select from account_groups where id = p_group) then
    perform private.check(not exists (select from account_groups where name = btrim(p_name)),
      'Could not create the group: a group of that name exists; pick its stores or another name.');
    insert into account_groups (id, distributor_id, name) values (p_group, private.my_distributor(), btrim(p_name));
  end if;
  perform private.check(not exists (select from accounts where id = any (p_stores) and group_id <> p_group), changed);
  select count(*) into joining from accounts where id = any (p_stores) and group_id is null;
  update accounts set group_id = p_group where id = any (p_stores) and group_id is null;
  get diagnostics joined = row_count;
  perform private.check(joined = joining,
    format('Only %s of %s stores could be put in the group — nothing was written. Ask whoever manages groups.', joined, joining));
  perform private.check((
    select array_agg(store ->> 'id' order by store ->> 'id') from jsonb_array_elements(rn_groups_seen(p_group) #> '{0,stores}') store)
    = array(select distinct id::text from unnest(p_stores) id order by 1), changed);
  insert into role_assignments (person_id, person_name, role, scope_kind, scope_id, distributor_id)
  select id, coalesce(private.joined('', name), email), role, 'group', p_group, distributor_id from profiles where id = p_person;
  perform private.check(found, 'Your login may not give this login further stores.');
end $$;

-- Trigger that refuses a name which another store of the distributor has, with a sentence for the person. The unique index would refuse it, too, but
-- in Postgres's words.
-- A new store whose id is on file already passes, so that the primary key refuses it: by that, the page learns that its first try was saved.
-- For a page, the trigger only runs if the login may add a store on this territory. Otherwise people could find out the names of other stores by
-- trying.
create function private.refuse_taken_name() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  taken text := (select name from accounts
                 where distributor_id = new.distributor_id and norm_account_name(name) = norm_account_name(new.name) and id <> new.id);
begin
  if taken is not null and (tg_op = 'UPDATE' or not exists (select from accounts where id = new.id)) then
    raise exception '% already exists.', taken;
  end if;
  return new;
end $$;
create trigger rn_accounts_11_name before insert or update of name on accounts for each row
  when (not private.from_page() or private.may_add_store(new.distributor_id, new.territory_id)) execute function private.refuse_taken_name();

-- Trigger that moves the planned calls of a store, from today's on, to its new territory. While a store is on no territory, its calls stay with the
-- last one, and move when it gets a new one.
create function private.move_planned_calls() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_planned_calls set territory_id = new.territory_id
  where account_id = new.id and planned_on >= private.today(new.distributor_id);
  return null;
end $$;
create trigger rn_accounts_30_calls after update of territory_id on accounts
  for each row when (new.territory_id is not null and new.territory_id is distinct from old.territory_id)
  execute function private.move_planned_calls();

create function private.keep_busy_account() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_visits where account_id = old.id)
    and not exists (select from rn_invoices where account_id = old.id) and not exists (select from rn_spiff_runs where account_id = old.id),
    'This account still has calls, documents or payout runs. Clear them first.');
  perform private.check(not exists (select from profiles where dealer_id = old.id),
    'This account still has store logins. Move or remove them first.');
  perform private.refuse_needed('account_id', old.id, 'account');
  return old;
end $$;
create trigger rn_accounts_10_busy before delete on accounts for each row execute function private.keep_busy_account();

-- Stores that were deleted as copies of another store (`kept`). Devices may still hold calls at such a copy: these go to the store that was kept.
create table private.copies (
  id uuid primary key,
  kept uuid not null references accounts on delete cascade
);
create index on private.copies (kept);

-- The store that stands for `store` now: the one that was kept, if `store` was deleted as its copy, otherwise `store` itself.
create function private.standing_store(store uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select id from accounts where id = store), (select kept from private.copies where id = store), store);
end $$;

-- Called before `copy` is deleted as a copy of `store`. From then on, calls that devices still hold for `copy` go to the kept store
-- (`private.copies`), and so do those for stores that were deleted as copies of `copy`. The copy's sales of earlier years (`rn_history_months` and
-- the like) count at the kept store, too, unless that has some of its own.
create function private.keep_instead(copy uuid, store uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(private.is_admin() and 2 = (
    select count(*) from accounts where id in (copy, store) and distributor_id = private.my_distributor()), 'That store is outside your reach.');
  update private.copies set kept = store where kept = copy;
  insert into private.copies values (copy, store) on conflict (id) do update set kept = store;
  if not exists (select from rn_history_months where account_id = store) then
    update rn_history_months h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
    update rn_history_products h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
    update rn_history_visits h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
  end if;
end $$;

-- A fingerprint of what the signed-in login may do: it changes with the login's role and territory, the capabilities of its role, and the stores at
-- which it may work. Once it has changed, a device sends again what was refused before.
create function rn_rights() returns text
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return md5(concat(
    (select m from private.me m),
    (select string_agg(c.capability, ',' order by c.capability) from private.me m join rn_role_capabilities c using (distributor_id, role)),
    (select string_agg(s::text, ',' order by s) from private.worked_accounts() s)));
end $$;

-- Who can send held work that the caller may not send. `p_held`: the `id` of each piece of work, the store that it is for (`account_id`), and whether
-- it is `paper`, which takes the capability `invoice`.
-- The answer has, by `id`, the names of those who may send the work now, reps first; null if the store was deleted. It leaves out work that the
-- caller may send.
create function rn_who_sends(p_held jsonb) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return (
    select coalesce(jsonb_object_agg(h.id, case when a.id is not null then (
      select coalesce(jsonb_agg(coalesce(p.name, p.email) order by p.role <> 'fieldhand', p.role <> 'sales_manager', p.name), '[]')
      from profiles p
      where p.distributor_id = a.distributor_id and p.retired_at is null and p.role in ('fieldhand', 'sales_manager', 'distributor_admin')
        and (p.role = 'distributor_admin' or p.territory_id = a.territory_id or exists (
          select from role_assignments s
          where s.person_id = p.id and s.role = p.role and s.scope_kind = 'territory' and s.scope_id = a.territory_id
            and private.today(p.distributor_id) between s.starts_on and coalesce(s.ends_on, 'infinity')))
        and (h.paper is not true or exists (
          select from rn_role_capabilities c where c.distributor_id = p.distributor_id and c.role = p.role and c.capability = 'invoice'))) end), '{}')
    from jsonb_to_recordset(p_held) h (id uuid, account_id uuid, paper boolean)
    left join accounts a on a.id = private.standing_store(h.account_id) and a.distributor_id = private.my_distributor()
    where private.works() and (a.id is null or a.id not in (select * from private.worked_accounts()) or h.paper and not rn_can('invoice')));
end $$;

-- The types that a store can have. In reports, a type with "independent" in its name makes the store an independent, and any other type a dealership.
create table rn_account_types (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  name text not null,
  sort integer not null default 0,
  unique (distributor_id, name)
);

alter table rn_account_types enable row level security;
create policy reads on rn_account_types for select using (
  (select private.works() or private.my_role() = 'warehouse_manager') and distributor_id = (select private.my_distributor()));
call private.admins_write('rn_account_types', 'Only a distributor admin can change the account types.');

-- How the distributor deals with one store. Pages show a store as configured as soon as its row has anything but the ids of row, store and
-- distributor, times, the account type and booleans. So no other column may have a default: every store with a row would look configured.
create table rn_account_settings (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null unique references accounts on delete cascade,
  price_list_id uuid references rn_price_lists,
  account_type_id uuid references rn_account_types on delete set null,
  account_no text,
  oem_account_no text,
  terms text,
  pay_method text check (pay_method in ('net30', 'check', 'cash', 'card')),
  call_frequency_weeks integer,
  call_anchor date,
  call_dow smallint check (call_dow between 0 and 6),
  in_call_pool boolean,
  labor_rate numeric,
  markup numeric,
  manufacturer text,
  group_name text,
  phone text,
  address text,
  city text,
  state text,
  postal_code text,
  notes text,
  bill_to_name text,
  bill_to_address text,
  bill_to_city text,
  bill_to_state text,
  bill_to_postal_code text,
  advisor_count integer,
  technician_count integer,
  po_required boolean,
  is_delivery boolean,
  active boolean default true,
  internal_kind text check (internal_kind in ('writeoff', 'equipment', 'promo')),
  spiff_mode text check (spiff_mode in ('rebate', 'product', 'band')),
  spiff_pay_advisor text check (spiff_pay_advisor in ('card', 'cash')),
  spiff_pay_technician text check (spiff_pay_technician in ('card', 'cash')),
  created_at timestamptz default now(),
  updated_at timestamptz
);
create index on rn_account_settings (distributor_id);

alter table rn_account_settings enable row level security;
call private.store_workers_write('rn_account_settings');
create policy warehouse_reads on rn_account_settings for select using (
  distributor_id = (select private.my_distributor()) and (select private.my_role()) = 'warehouse_manager');
create policy admins_remove on rn_account_settings as restrictive for delete using ((select private.is_admin()));

-- Trigger that refuses to move a row to another store. Its argument is the message.
create function private.keep_store() returns trigger language plpgsql as $$
begin
  perform private.check(new.account_id = old.account_id, tg_argv[0]);
  return new;
end $$;
-- Settings stay with their store: moved to another one, they would bring it terms of payment that nobody has approved.
create trigger rn_account_settings_10_store before update of account_id on rn_account_settings for each row
  when (private.from_page()) execute function private.keep_store('The settings of an account stay with it.');

-- Whether the caller may give a store on this territory the price list `list`. Admins may choose any, others only a list that the territory carries.
-- A territory for which no lists are set carries all. With any other list, the store's own login would read prices that the rep may not see.
create function private.may_price_by(list text, territory uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.is_admin()
    or (select count(*) = 0 or bool_or(price_list_id::text = list) from rn_territory_price_lists where territory_id = territory);
end $$;

-- Trigger that refuses a price list which the store's territory doesn't carry (`private.may_price_by`).
-- It runs after the write: a `before insert` trigger would also see upserts of rows that are on file, and refuse a list that stays as it is.
create function private.guard_price_list() returns trigger language plpgsql as $$
begin
  perform private.check(new.price_list_id is null or new.price_list_id is not distinct from old.price_list_id
    or private.may_price_by(new.price_list_id::text, (select territory_id from accounts where id = new.account_id)),
    'This store''s territory does not carry that price list.');
  return null;
end $$;
create trigger rn_account_settings_13_list after insert or update of price_list_id on rn_account_settings for each row
  when (private.from_page()) execute function private.guard_price_list();

-- Trigger that refuses to change a store's terms of payment without the capability `approve_term_change`. Terms that come with the store's first
-- settings need no approval.
create function private.guard_terms() returns trigger language plpgsql as $$
begin
  perform private.check(private.may('approve_term_change'), 'A change of terms needs approval. Ask for it on the account.');
  return new;
end $$;
create trigger rn_account_settings_10_terms before update of terms on rn_account_settings for each row
  when (private.from_page() and coalesce(btrim(new.terms), '') <> coalesce(btrim(old.terms), '')) execute function private.guard_terms();

create function private.guard_internal_kind() returns trigger language plpgsql as $$
begin
  perform private.check(private.is_admin(), 'Only a distributor admin can mark an account as the territory''s own.');
  return new;
end $$;
create trigger rn_account_settings_11_internal before update of internal_kind on rn_account_settings for each row
  when (private.from_page() and new.internal_kind is distinct from old.internal_kind) execute function private.guard_internal_kind();
-- This runs after the insert: a `before insert` trigger would also see upserts of rows that are on file, and refuse an `internal_kind` that stays as
-- it is.
create trigger rn_account_settings_12_internal after insert on rn_account_settings for each row
  when (private.from_page() and new.internal_kind is not null) execute function private.guard_internal_kind();

-- The people at a store with whom the distributor deals, each with a title (`role_label`), such as "Parts Manager".
create table rn_account_contacts (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  role_label text not null,
  name text,
  email text,
  sort integer,
  updated_at timestamptz,
  check (name is not null or email is not null)
);
create index on rn_account_contacts (account_id);

alter table rn_account_contacts enable row level security;
call private.store_workers_write('rn_account_contacts');

-- A store's advisors, technicians and parts people, with what the bank needs to pay them, such as the number of their payout account.
create table rn_account_employees (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  name text not null,
  kind text not null check (kind in ('advisor', 'technician', 'parts')),
  sort integer,
  source text not null default 'manual' check (source in ('manual', 'spiff-tab', 'signature', 'bank-sheet')),
  active boolean default true,
  account_number text,
  employee_id text,
  email text,
  phone text,
  address text,
  city text,
  state text,
  postal_code text,
  dob date,
  retired_at timestamptz,
  dms_aliases text[],
  created_at timestamptz not null default now(),
  updated_at timestamptz
);
create index on rn_account_employees (account_id);

alter table rn_account_employees enable row level security;
call private.store_workers_write('rn_account_employees');
-- A person stays with their store, because payouts name them.
create trigger rn_account_employees_10_store before update of account_id on rn_account_employees for each row
  when (private.from_page()) execute function private.keep_store('This person belongs to another store.');
