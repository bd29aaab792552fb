-- How the distributor deals with one store. Pages show a store as configured as soon as its row has anything but the ids of row, store and
-- distributor, times, the account type and booleans. So no other column may have a default: every store with a row would look configured.
create table rn_account_settings (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade unique,
  price_list_id uuid,
  account_type_id uuid,
  account_no text,
  oem_account_no text,
  terms text,
  pay_method text check (pay_method in ('net30', 'check', 'cash', 'card')),
  call_frequency_weeks integer,
  call_anchor date,
  call_dow smallint check (call_dow >= 0 and call_dow <= 6),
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
  updated_at timestamptz,
  foreign key (distributor_id, account_type_id) references rn_account_types(distributor_id, id) on delete set null (account_type_id),
  foreign key (distributor_id, price_list_id) references rn_price_lists(distributor_id, id)
);
call private.guard_figures('rn_account_settings');
alter table rn_account_settings enable row level security;

create policy store_workers on rn_account_settings using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));
create policy warehouse_reads on rn_account_settings for select using (
  distributor_id = (select private.my_distributor()) and (select private.my_role()) = 'warehouse_manager');
create policy admins_remove on rn_account_settings as restrictive for delete using ((select private.is_admin()));

create index on rn_account_settings (distributor_id);

create or replace trigger rn_account_settings_05_id before update of id on rn_account_settings for each row when (new.id <> old.id) execute function private.keep_id();

-- Settings stay with their store: moved to another one, they would bring it terms of payment that nobody has approved.
create trigger rn_account_settings_10_store before update of account_id on rn_account_settings for each row
  when (private.from_page()) execute function private.keep_store('The settings of an account stay with it.');

-- Trigger that refuses to change a store's terms of payment without the capability `approve_term_change`. Terms that come with the store's first
-- settings need no approval.
create trigger rn_account_settings_10_terms before update of terms on rn_account_settings for each row
  when (private.from_page() and coalesce(btrim(new.terms), '') <> coalesce(btrim(old.terms), '')) execute function private.guard_terms();
create trigger rn_account_settings_11_internal before update of internal_kind on rn_account_settings for each row
  when (private.from_page() and new.internal_kind is distinct from old.internal_kind) execute function private.guard_internal_kind();

-- This runs after the insert: a `before insert` trigger would also see upserts of rows that are on file, and refuse an `internal_kind` that stays as
-- it is.
create trigger rn_account_settings_12_internal after insert on rn_account_settings for each row
  when (private.from_page() and new.internal_kind is not null) execute function private.guard_internal_kind();

-- Trigger that refuses a price list which the store's territory doesn't carry (`private.may_price_by`).
-- It runs after the write: a `before insert` trigger would also see upserts of rows that are on file, and refuse a list that stays as it is.
create trigger rn_account_settings_13_list after insert or update of price_list_id on rn_account_settings for each row
  when (private.from_page()) execute function private.guard_price_list();

-- Trigger for a store's labor rate, markup and price list: notes in `rn_line_prices` how the lines of its shelf are priced from today on.
create trigger rn_account_settings_30_priced after insert or update of labor_rate, markup, price_list_id on rn_account_settings
  for each row execute function private.store_priced();

-- When a store without a call frequency gets one, single calls on the days of its series become calls of the series (`rule_date`). If one of them is
-- moved later, the series puts no other call on its old day.
create trigger rn_account_settings_60_series after update on rn_account_settings for each row
  when (coalesce(old.call_frequency_weeks, 0) = 0 and new.call_frequency_weeks > 0) execute function private.rejoin_series();
