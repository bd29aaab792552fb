create table rn_spiff_runs (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete restrict,
  territory_id uuid,
  run_date date not null,
  week_ending date,
  basis text not null default 'counted' check (basis in ('counted', 'dms')),
  source_file text,
  period_start date,
  period_end date,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now()
);
call private.guard_figures('rn_spiff_runs');
alter table rn_spiff_runs enable row level security;

create policy store_workers on rn_spiff_runs using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));

create index on rn_spiff_runs (account_id, week_ending);
create index on rn_spiff_runs (distributor_id, week_ending);

create or replace trigger rn_spiff_runs_05_id before update of id on rn_spiff_runs for each row when (new.id <> old.id) execute function private.keep_id();

-- Payouts that a turned-in sheet has claimed can only be changed or deleted by admins. Others correct them with a further payout. Lines that the
-- database deletes together with their run aren't checked by themselves, so the run is checked, too.
create trigger rn_spiff_runs_10_claimed before delete on rn_spiff_runs
  for each row when (private.from_page()) execute function private.keep_claimed_payouts();
create trigger rn_spiff_runs_10_store before update of account_id, distributor_id on rn_spiff_runs
  for each row execute function private.keep_run_store();
create trigger rn_spiff_runs_11_year before insert or update of week_ending on rn_spiff_runs
  for each row when (private.from_page()) execute function private.keep_run_year();

-- Calls and payouts keep the territory that their store was on, even when that territory has been deleted. So there is no foreign key that would
-- refuse a territory of another distributor. If a page writes one, this puts the store's territory in its place.
create trigger rn_spiff_runs_12_territory before insert or update of territory_id on rn_spiff_runs
  for each row when (new.territory_id is not null and private.from_page()) execute function private.keep_to_own_territories();

-- A new run notes the territory that its store is on. A copy that `rn_spiff_move` makes for another week keeps the territory of the first run.
create trigger rn_spiff_runs_20_stamp before insert on rn_spiff_runs for each row
  when (new.territory_id is null) execute function private.stamp_store();

-- Trigger for tables whose `updated_at` is the database's clock.
create trigger rn_spiff_runs_20_touch before update on rn_spiff_runs for each row execute function private.touch();

-- When payouts are moved to another week, notes on which check-in sheet they stand after that (`claim_week`).
create trigger rn_spiff_runs_30_moved after update of week_ending on rn_spiff_runs
  for each row when (private.from_page() and new.week_ending is distinct from old.week_ending) execute function private.run_moved();
