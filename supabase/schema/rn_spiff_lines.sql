create table rn_spiff_lines (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  run_id uuid not null references rn_spiff_runs on delete cascade,
  account_id uuid not null,
  territory_id uuid,
  employee_id uuid,
  payee_name text not null,
  payee_is_store boolean,
  staff_group text check (staff_group in ('advisor', 'technician', 'parts')),
  paid_for text check (paid_for in ('service', 'token', 'cap', 'total')),
  payout_type text,
  method text check (method in ('card', 'check', 'cash')),
  funded_by text check (funded_by in ('account', 'oem')),
  colour text check (colour in ('black', 'platinum', 'orange', 'green', 'red', 'blue')),
  product_id uuid,
  -- The column (`rn_account_spiff_columns`) in which the payout was typed. No foreign key, because payouts stay when their column is deleted.
  column_id uuid,
  qty numeric,
  unit_value numeric,
  earned numeric(12,2) not null default 0,
  paid numeric(12,2) not null default 0,
  -- The week on whose check-in sheet the payout stands, if that isn't the week of its run.
  claim_week date,
  -- The turned-in sheet that has claimed the payout.
  claimed_on uuid,
  -- For payouts by the bank: the week in whose list the payout stood when its sheet was turned in.
  list_week date,
  created_at timestamptz not null default now(),
  foreign key (distributor_id, claimed_on) references rn_week_checkins(distributor_id, id) on delete set null (claimed_on),
  foreign key (distributor_id, employee_id) references rn_account_employees(distributor_id, id) on delete set null (employee_id),
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id)
);
call private.guard_figures('rn_spiff_lines');
alter table rn_spiff_lines enable row level security;

create policy store_workers on rn_spiff_lines using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));

create index on rn_spiff_lines (run_id);
create index on rn_spiff_lines (account_id, claim_week) where claim_week is not null;
create index on rn_spiff_lines (claimed_on) where claimed_on is not null;
create index on rn_spiff_lines (account_id);
create index on rn_spiff_lines (employee_id);
create index on rn_spiff_lines (distributor_id);

create or replace trigger rn_spiff_lines_05_id before update of id on rn_spiff_lines for each row when (new.id <> old.id) execute function private.keep_id();

-- Payouts that a turned-in sheet has claimed can only be changed or deleted by admins. Others correct them with a further payout. Lines that the
-- database deletes together with their run aren't checked by themselves, so the run is checked, too.
create trigger rn_spiff_lines_10_claimed
  before delete or update of employee_id, payee_name, payout_type, method, colour, qty, paid on rn_spiff_lines
  for each row when (old.claimed_on is not null and private.from_page()) execute function private.keep_claimed_payouts();

-- Trigger for payouts: notes the week on whose check-in sheet a payout stands (`claim_week`), if that isn't the week of its run. Refuses payouts
-- whose run or payee belongs to another store.
create trigger rn_spiff_lines_10_store
  before insert or update of run_id, account_id, distributor_id, employee_id, claimed_on, claim_week, list_week on rn_spiff_lines
  for each row execute function private.spiff_line_store();

-- Calls and payouts keep the territory that their store was on, even when that territory has been deleted. So there is no foreign key that would
-- refuse a territory of another distributor. If a page writes one, this puts the store's territory in its place.
create trigger rn_spiff_lines_12_territory before insert or update of territory_id on rn_spiff_lines
  for each row when (new.territory_id is not null and private.from_page()) execute function private.keep_to_own_territories();

-- Trigger that notes the territory and the name of a new row's store, as far as the table has the columns `territory_id` and `account_name`. It
-- refuses a store of another distributor.
create trigger rn_spiff_lines_20_stamp before insert on rn_spiff_lines for each row execute function private.stamp_store();
