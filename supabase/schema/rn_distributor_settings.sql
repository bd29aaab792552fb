-- The settings of a distributor, in one row. Several screens each save only their own columns, and the first of them adds the row. So a new column
-- has to be nullable or have a default.
create table rn_distributor_settings (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors unique,
  updated_at timestamptz default now(),
  document_prefix text check (document_prefix ~ '^[A-Z0-9]{2,8}$'),
  last_document integer not null default 0,
  -- The check refuses a time zone that Postgres doesn't know. With such a zone, `private.today` would fail.
  timezone text check (isfinite((to_timestamp(0::double precision) at time zone timezone))),
  proving_mode boolean not null default false,
  periods_began_on date,
  week_ends_on smallint default 5 check (week_ends_on >= 0 and week_ends_on <= 6),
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
  promo_budget_pct numeric default 0.04 check (promo_budget_pct >= 0 and promo_budget_pct <= 0.5),
  promo_budget_show boolean default true,
  default_markup numeric default 0.67,
  quota_q_bonus_rate numeric default 0.02 check (quota_q_bonus_rate >= 0 and quota_q_bonus_rate <= 0.5),
  quota_annual_rate numeric default 0.005 check (quota_annual_rate >= 0 and quota_annual_rate <= 0.5),
  quota_additional_rate numeric default 0.015 check (quota_additional_rate >= 0 and quota_additional_rate <= 0.5),
  quota_oem_q_rate numeric default 0.005 check (quota_oem_q_rate >= 0 and quota_oem_q_rate <= 0.5),
  quota_q_weights numeric[] default '{0.22,0.26,0.26,0.26}' check (private.are_quarters(quota_q_weights, 0.0001)),
  quota_oem_reward text,
  fiscal_year_start text default '11-01' check (fiscal_year_start ~ '^(0[1-9]|1[0-2])-(0[1-9]|[12][0-9]|3[01])$'),
  oem_case_low numeric default 0.25 check (oem_case_low >= 0 and oem_case_low <= 1),
  oem_case_high numeric default 0.75 check (oem_case_high >= 0 and oem_case_high <= 1),
  equipment_price_list_id uuid,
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
  check (oem_case_low <= oem_case_high),
  foreign key (distributor_id, equipment_price_list_id) references rn_price_lists(distributor_id, id) on delete set null (equipment_price_list_id)
);
call private.guard_figures('rn_distributor_settings');
alter table rn_distributor_settings enable row level security;

create policy reads on rn_distributor_settings for select using (
  distributor_id = (select private.my_distributor()) and not (select private.is_store()));
create policy adds on rn_distributor_settings for insert with check (private.check(
  distributor_id = (select private.administered()), 'Only a distributor admin changes these settings.'));
create policy changes on rn_distributor_settings for update using (distributor_id = (select private.administered()));

create or replace trigger rn_distributor_settings_05_id before update of id on rn_distributor_settings for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger that keeps pages from changing the prefix of document numbers and the last number that was given: documents carry both.
create trigger rn_distributor_settings_10_numbering after insert or update on rn_distributor_settings for each row
  when (private.from_page()) execute function private.guard_numbering();
