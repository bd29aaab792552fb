-- What a distributor and its territories have set, and what it tells its people and its stores.

-- Whether `shares` are four shares of a year that add up to 1. `rounded`: how far the sum may be off, because the shares were rounded.
create function private.are_quarters(shares numeric[], rounded numeric) returns boolean language sql immutable parallel safe as $$
  select cardinality(shares) = 4 and array_position(shares, null) is null and 0 <= all (shares)
     and abs(shares[1] + shares[2] + shares[3] + shares[4] - 1) <= rounded $$;

-- The settings of a distributor, in one row. Several screens each save only their own columns, and the first of them adds the row. So a new column
-- has to be nullable or have a default.
create table rn_distributor_settings (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null unique references distributors,
  updated_at timestamptz default now(),

  document_prefix text check (document_prefix ~ '^[A-Z0-9]{2,8}$'),
  last_document integer not null default 0,
  -- The check refuses a time zone that Postgres doesn't know. With such a zone, `private.today` would fail.
  timezone text check (isfinite(to_timestamp(0) at time zone timezone)),
  proving_mode boolean not null default false,
  periods_began_on date,

  week_ends_on smallint default 5 check (week_ends_on between 0 and 6),

  spiff_approval boolean default false,
  salesperson_from text default 'territory' check (salesperson_from in ('territory', 'creator')),
  special_order_turn_down text default 'approval' check (special_order_turn_down in ('approval', 'rep')),
  rep_po_after_close boolean default true,
  load_posts_on_verify boolean default true,
  reps_pull_own_loads boolean,
  drivers_see_prices boolean default true,
  warehouse_email text,
  short_van_allowance integer default 0 check (short_van_allowance >= 0),
  allow_negative_stock boolean default false,
  promo_budget_pct numeric default 0.04 check (promo_budget_pct between 0 and 0.5),
  promo_budget_show boolean default true,
  default_markup numeric default 0.67,

  quota_q_bonus_rate numeric default 0.02 check (quota_q_bonus_rate between 0 and 0.5),
  quota_annual_rate numeric default 0.005 check (quota_annual_rate between 0 and 0.5),
  quota_additional_rate numeric default 0.015 check (quota_additional_rate between 0 and 0.5),
  quota_oem_q_rate numeric default 0.005 check (quota_oem_q_rate between 0 and 0.5),
  quota_q_weights numeric[] default '{0.22,0.26,0.26,0.26}' check (private.are_quarters(quota_q_weights, 0.0001)),
  quota_oem_reward text,
  fiscal_year_start text default '11-01' check (fiscal_year_start ~ '^(0[1-9]|1[0-2])-(0[1-9]|[12][0-9]|3[01])$'),

  oem_case_low numeric default 0.25 check (oem_case_low between 0 and 1),
  oem_case_high numeric default 0.75 check (oem_case_high between 0 and 1),
  equipment_price_list_id uuid references rn_price_lists on delete set null,
  signatory_name text,
  signatory_title text,

  legal_name text,
  address text,
  city text,
  state text,
  postal_code text,
  phone text,
  supplier_no text,
  invoice_template text default 'classic' check (invoice_template in ('classic', 'modern', 'plain')),
  logo_data text check (length(logo_data) <= 409600),

  check (oem_case_low <= oem_case_high)
);

alter table rn_distributor_settings enable row level security;
create policy reads on rn_distributor_settings for select using (
  distributor_id = (select private.my_distributor()) and not (select private.is_store()));
create policy adds on rn_distributor_settings for insert with check (private.check(
  distributor_id = (select private.administered()), 'Only a distributor admin changes these settings.'));
create policy changes on rn_distributor_settings for update using (distributor_id = (select private.administered()));

-- Trigger that keeps pages from changing the prefix of document numbers and the last number that was given: documents carry both.
create function private.guard_numbering() returns trigger language plpgsql as $$
begin
  perform private.check(
    new.document_prefix is not distinct from old.document_prefix and new.last_document = coalesce(old.last_document, 0),
    'The document prefix is set once, when the distributor is set up.');
  return null;
end $$;
create trigger rn_distributor_settings_10_numbering after insert or update on rn_distributor_settings for each row
  when (private.from_page()) execute function private.guard_numbering();

-- The settings of a territory. A territory without a row has no delivery, no salesperson and no van number.
create table rn_territory_settings (
  id uuid primary key default gen_random_uuid(),
  territory_id uuid not null unique references territories on delete cascade,
  distributor_id uuid not null references distributors,
  delivery_mode text not null default 'none' check (delivery_mode in ('none', 'rep_orders', 'driver_orders')),
  salesperson text check (length(salesperson) <= 40),
  van_no text,
  updated_at timestamptz default now()
);
create index on rn_territory_settings (distributor_id);

alter table rn_territory_settings enable row level security;
create policy reads on rn_territory_settings for select using (
  distributor_id = (select private.my_distributor()) and not (select private.is_store()));
create policy adds on rn_territory_settings for insert with check (private.check(
  distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
  'That territory is outside your reach.'));
create policy changes on rn_territory_settings for update using (
  distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]));
create policy removes on rn_territory_settings for delete using (distributor_id = (select private.administered()));

-- Trigger that lets only admins change the delivery and the salesperson of a territory. Others who may work there can change the number of its van.
-- It runs after the write: a `before insert` trigger would also see upserts of rows that are on file, and refuse values that stay as they are.
create function private.guard_territory_settings() returns trigger language plpgsql as $$
begin
  perform private.check(
    private.is_admin()
    or new.delivery_mode = coalesce(old.delivery_mode, 'none') and new.salesperson is not distinct from old.salesperson
      and new.territory_id = coalesce(old.territory_id, new.territory_id),
    'Only a distributor admin sets a territory''s delivery and salesperson.');
  return null;
end $$;
create trigger rn_territory_settings_10_columns after insert or update on rn_territory_settings for each row
  when (private.from_page()) execute function private.guard_territory_settings();

-- The price lists that a territory carries. A territory without any rows carries all lists.
create table rn_territory_price_lists (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  price_list_id uuid not null references rn_price_lists on delete cascade,
  created_by uuid,
  unique (territory_id, price_list_id)
);
create index on rn_territory_price_lists (distributor_id);
create index on rn_territory_price_lists (price_list_id);

alter table rn_territory_price_lists enable row level security;
create policy reads on rn_territory_price_lists for select using (
  distributor_id = (select private.my_distributor()) and (select private.works()));
call private.admins_write('rn_territory_price_lists', 'Only a distributor admin sets the price lists a territory carries.');
create policy tenant on rn_territory_price_lists as restrictive with check (private.check(
  territory_id = any ((select private.worked_territories())::uuid[]) and price_list_id in (select id from rn_price_lists),
  'That territory or price list belongs to another distributor.'));
create trigger rn_territory_price_lists_10_login after insert or update on rn_territory_price_lists for each row
  execute function private.own_login('created_by');

-- The territories whose vans may be counted now. An admin opens an inventory count by adding a row, and closes it by deleting the row.
create table rn_territory_counts (
  id uuid primary key default gen_random_uuid(),
  territory_id uuid not null unique references territories on delete cascade,
  distributor_id uuid not null references distributors,
  opened_at timestamptz not null default now()
);
create index on rn_territory_counts (distributor_id);

alter table rn_territory_counts enable row level security;
create policy reads on rn_territory_counts for select using (
  distributor_id = (select private.my_distributor()) and not (select private.is_store()));
call private.admins_write('rn_territory_counts', 'Only a distributor admin calls a van count.');
create policy tenant on rn_territory_counts as restrictive with check (private.check(
  territory_id = any ((select private.worked_territories())::uuid[]), 'That territory belongs to another distributor.'));

create function private.stamp_opened() returns trigger language plpgsql as $$
begin
  new.opened_at := coalesce(old.opened_at, now());
  return new;
end $$;
create trigger rn_territory_counts_20_opened before insert or update on rn_territory_counts for each row
  when (private.from_page()) execute function private.stamp_opened();

-- The distributor's texts for its stores.
create table rn_shop_cards (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  slot text not null check (slot in ('newsletter', 'feature', 'visit_email')),
  title text,
  body text,
  -- Stores click this link, so it may only lead to a web page, and not run a script.
  link_url text check (link_url ~* '^https?://'),
  link_label text,
  updated_at timestamptz not null default now(),
  unique (distributor_id, slot),
  check (slot <> 'visit_email' or link_url is null)
);

alter table rn_shop_cards enable row level security;
create policy reads on rn_shop_cards for select using (distributor_id = (select private.my_distributor()));
call private.admins_write('rn_shop_cards', 'Only a distributor admin writes to the stores.');
create trigger rn_shop_cards_20_touch before insert or update on rn_shop_cards for each row execute function private.touch();

-- Notices in the calendar, each shown on every day from `from_date` to `to_date`. A notice that repeats is one row for the whole series.
create table rn_calendar_events (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  title text not null check (title ~ '\S'),
  note text,
  from_date date not null,
  to_date date not null check (to_date >= from_date),
  -- The territories whose calendars show the notice. Null for all.
  territory_ids uuid[] check (cardinality(territory_ids) > 0),
  repeat text check (repeat in ('weekly', 'biweekly', 'monthly')),
  repeat_until date check (repeat_until is null or repeat is not null),
  created_by uuid,
  created_by_name text,
  updated_at timestamptz not null default now()
);
create index on rn_calendar_events (distributor_id, from_date);

-- A sales manager posts notices only for territories that they oversee themselves, even if they see others, and changes only their own notices.
-- Admins may post and change all.
alter table rn_calendar_events enable row level security;
create policy reads on rn_calendar_events for select using (
  distributor_id = (select private.my_distributor()) and (select private.works())
  and ((select private.is_admin()) or territory_ids is null or territory_ids && (select private.worked_territories())));
create policy adds on rn_calendar_events for insert with check (private.check(
  distributor_id = (select private.my_distributor())
  and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager' and territory_ids <@ (select private.held_territories())),
  'You can post notices only for the territories you manage.'));
create policy changes on rn_calendar_events for update
  using (
    distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager' and created_by = (select auth.uid())
      and territory_ids <@ (select private.held_territories())))
  with check (private.check(
    distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) or territory_ids <@ (select private.held_territories())),
    'You can post notices only for the territories you manage.'));
create policy removes on rn_calendar_events for delete using (
  distributor_id = (select private.my_distributor())
  and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager' and created_by = (select auth.uid())
    and territory_ids <@ (select private.held_territories())));

-- Trigger for notices and notes in the calendar. Whoever adds a row is its author, and stays it whatever pages send later.
create function private.stamp_author() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stamps jsonb;
begin
  if tg_op = 'INSERT' then
    select jsonb_build_object('created_by', id, 'created_by_name', coalesce(name, email), 'created_at', now()) into stamps
    from profiles where id = auth.uid();
  else
    stamps := jsonb_build_object('created_by', old.created_by, 'created_by_name', old.created_by_name, 'created_at', to_jsonb(old) -> 'created_at');
  end if;
  return jsonb_populate_record(new, stamps || jsonb_build_object('updated_at', now()));
end $$;
create trigger rn_calendar_events_20_author before insert or update on rn_calendar_events
  for each row when (auth.uid() is not null) execute function private.stamp_author();

-- Sets up a new distributor: the prefix of its document numbers, its time zone, the day on which its weeks end (0 is Sunday), and the usual
-- capabilities of each role, account types and values of tokens. If the distributor is set up already, nothing changes, because an admin may have
-- taken capabilities away since.
create function rn_setup_distributor(p_prefix text, p_timezone text, p_week_ends_on integer) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  distributor uuid := private.my_distributor();
  created boolean;
  granted integer := 0;
  shared integer := 0;
begin
  perform private.check(private.is_admin(), 'Only a distributor admin sets a distributor up.');
  perform private.check(p_prefix ~ '^[A-Z0-9]{2,8}$', 'The prefix is 2 to 8 letters or digits.');
  perform private.check(p_timezone in ('America/Denver', 'America/Phoenix', 'America/Chicago', 'America/New_York', 'America/Los_Angeles',
                                       'America/Anchorage', 'Pacific/Honolulu'), 'Choose a time zone from the list.');
  perform private.check(p_week_ends_on in (5, 6, 0, 4), 'Choose the day the week ends on.');

  insert into rn_distributor_settings as s (distributor_id, document_prefix, timezone, week_ends_on)
  values (distributor, p_prefix, p_timezone, p_week_ends_on)
  on conflict (distributor_id) do update
    set document_prefix = excluded.document_prefix, timezone = excluded.timezone, week_ends_on = excluded.week_ends_on, updated_at = now()
    where s.document_prefix is null;
  created := found;

  if created then
    -- The first check-in sheet of a new territory begins with the week in which the territory was added. Weeks may have ended on another weekday
    -- until now, so for territories of this week, the trigger `territories_10_periods` sets that first day anew. Older ones keep theirs, because
    -- people may have worked there since.
    update territories set periods_began_on = null
    where distributor_id = distributor and periods_began_on > private.today(distributor) - 9;

    insert into rn_role_capabilities (distributor_id, role, capability)
    select distributor, g.role, unnest(g.capabilities)
    from (values
      ('distributor_admin', array['invoice', 'see_all_territories', 'report_all_territories', 'approve_special_order', 'approve_time_off',
        'approve_spiff_change', 'approve_new_account', 'approve_term_change', 'approve_login_request', 'set_quotas', 'build_stock_order',
        'pull_bulk', 'pull_orders', 'verify', 'deliver']),
      ('sales_manager', array['invoice', 'approve_time_off']),
      ('fieldhand', array['invoice']),
      ('warehouse_manager', array['build_stock_order', 'pull_bulk', 'pull_orders', 'verify', 'deliver']),
      ('driver', array['pull_orders', 'deliver'])) g (role, capabilities)
    on conflict do nothing;
    get diagnostics granted = row_count;

    insert into role_capabilities (distributor_id, role, capability)
    values (distributor, 'distributor_admin', 'manage_users'), (distributor, 'distributor_admin', 'manage_groups'),
           (distributor, 'sales_manager', 'manage_users')
    on conflict do nothing;
    get diagnostics shared = row_count;

    insert into rn_account_types (distributor_id, name, sort)
    values (distributor, 'Dealership', 0), (distributor, 'Independent', 1)
    on conflict do nothing;

    insert into rn_spiff_rates (distributor_id, colour, unit_value, payout_type, method, funded_by)
    values (distributor, 'black', 0.50, 'Spiff', 'cash', 'account'), (distributor, 'platinum', 0.50, 'Spiff', 'cash', 'account'),
           (distributor, 'orange', 0.25, 'Spiff', 'cash', 'account'), (distributor, 'green', 0.25, 'Spiff', 'cash', 'account'),
           (distributor, 'red', 1.00, 'Ford', 'card', 'oem'), (distributor, 'blue', 1.00, 'GM', 'card', 'oem')
    on conflict do nothing;
  end if;

  return jsonb_build_object(
    'settings_created', created,
    'prefix', (select document_prefix from rn_distributor_settings where distributor_id = distributor),
    'grants_added', granted + shared);
end $$;
