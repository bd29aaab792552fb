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
  -- No key: a saved payment outlives the column that it was typed in.
  column_id uuid,
  qty numeric,
  unit_value numeric,
  earned numeric(12,2) not null default 0,
  paid numeric(12,2) not null default 0,
  -- On which week's check-in sheet it stands, where that is not its run's; and the turned-in sheet that has claimed it. What the bank pays is marked
  -- with the week, too, in whose list it stood by then.
  claim_week date,
  claimed_on uuid,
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

-- What a sheet was turned in for is corrected by a payout of its own. Lines that go along with their run pass for the database's own doing.
create trigger rn_spiff_lines_10_claimed
  before delete or update of employee_id, payee_name, payout_type, method, colour, qty, paid on rn_spiff_lines
  for each row when (old.claimed_on is not null and private.from_page()) execute function private.keep_claimed_payouts();
create trigger rn_spiff_lines_10_store
  before insert or update of run_id, account_id, distributor_id, employee_id, claimed_on, claim_week, list_week on rn_spiff_lines
  for each row execute function private.spiff_line_store();

-- Where the store stood that day, a row goes on saying when that territory is gone. So no key can tell it from another distributor's.
create trigger rn_spiff_lines_12_territory before insert or update of territory_id on rn_spiff_lines
  for each row when (new.territory_id is not null and private.from_page()) execute function private.keep_to_own_territories();

-- Trigger that writes down where the row's store stands: `territory_id` and, on tables that have it, `account_name`.
create trigger rn_spiff_lines_20_stamp before insert on rn_spiff_lines for each row execute function private.stamp_store();
