-- What a store's people are paid: a run a week, a line a payment, the grid they are typed in, and what a token is worth.

-- Trigger that writes down where the row's store stands: `territory_id` and, on tables that have it, `account_name`.
create function private.stamp_store() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store jsonb := (select jsonb_build_object('territory_id', territory_id, 'account_name', name)
                  from accounts where id = new.account_id and distributor_id = new.distributor_id for key share);
begin
  perform private.check(store is not null, 'That store is outside your reach.');
  return jsonb_populate_record(new, store);
end $$;

create table rn_spiff_runs (
  id uuid primary key default gen_random_uuid(),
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
create index on rn_spiff_runs (account_id, week_ending);
create index on rn_spiff_runs (distributor_id, week_ending);

alter table rn_spiff_runs enable row level security;
call private.store_workers_write('rn_spiff_runs');

create function private.keep_run_store() returns trigger language plpgsql as $$
begin
  perform private.check((new.account_id, new.distributor_id) = (old.account_id, old.distributor_id), 'These payouts belong to another store.');
  return new;
end $$;
create trigger rn_spiff_runs_10_store before update of account_id, distributor_id on rn_spiff_runs
  for each row execute function private.keep_run_store();
-- A run copied into another week brings its territory along.
create trigger rn_spiff_runs_20_stamp before insert on rn_spiff_runs for each row
  when (new.territory_id is null) execute function private.stamp_store();
create trigger rn_spiff_runs_20_touch before update on rn_spiff_runs for each row execute function private.touch();

create table rn_spiff_lines (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  run_id uuid not null references rn_spiff_runs on delete cascade,
  account_id uuid not null,
  territory_id uuid,
  employee_id uuid references rn_account_employees on delete set null,
  payee_name text not null,
  payee_is_store boolean,
  staff_group text check (staff_group in ('advisor', 'technician', 'parts')),
  paid_for text check (paid_for in ('service', 'token', 'cap', 'total')),
  payout_type text,
  method text check (method in ('card', 'check', 'cash')),
  funded_by text check (funded_by in ('account', 'oem')),
  colour text check (colour in ('black', 'platinum', 'orange', 'green', 'red', 'blue')),
  product_id uuid references rn_products on delete set null,
  -- No key: a saved payment outlives the column that it was typed in.
  column_id uuid,
  qty numeric,
  unit_value numeric,
  earned numeric(12, 2) not null default 0,
  paid numeric(12, 2) not null default 0
);
create index on rn_spiff_lines (run_id);
create index on rn_spiff_lines (account_id);
create index on rn_spiff_lines (employee_id);
create index on rn_spiff_lines (distributor_id);

alter table rn_spiff_lines enable row level security;
call private.store_workers_write('rn_spiff_lines');

create function private.spiff_line_store() returns trigger language plpgsql as $$
begin
  perform private.check((tg_op = 'INSERT' or new.account_id = old.account_id)
    and exists (select from rn_spiff_runs r where r.id = new.run_id and r.account_id = new.account_id and r.distributor_id = new.distributor_id),
    'These payouts belong to another store.');
  -- The bank would pay a stranger's card.
  perform private.check(new.employee_id is null or new.employee_id = old.employee_id
    or exists (select from rn_account_employees where id = new.employee_id and account_id = new.account_id),
    'This person belongs to another store.');
  return new;
end $$;
create trigger rn_spiff_lines_10_store before insert or update of run_id, account_id, distributor_id, employee_id on rn_spiff_lines
  for each row execute function private.spiff_line_store();
create trigger rn_spiff_lines_20_stamp before insert on rn_spiff_lines for each row execute function private.stamp_store();

-- What a store's people were paid: from either pot, without what is handed over at the shelf, and the last week of each person. A year of a large
-- store is 60,000 lines, which no page reads to add them up.
create view rn_spiff_pot with (security_invoker = true) as
select account_id, sum(earned) as earned, sum(paid) as paid, sum(earned - paid) as owed, max(last_paid_on) as last_paid_on,
       sum(paid_spiff) as paid_spiff, sum(paid_oem) as paid_oem,
       coalesce(jsonb_object_agg(employee_id, last_paid_on) filter (where employee_id is not null and last_paid_on is not null), '{}') as people
from (
  select l.account_id, l.employee_id, sum(l.earned) as earned, sum(l.paid) as paid,
         max(coalesce(r.week_ending, r.run_date)) filter (where l.paid > 0) as last_paid_on,
         coalesce(sum(l.paid) filter (where l.method is distinct from 'cash' and l.payout_type = 'Spiff'), 0) as paid_spiff,
         coalesce(sum(l.paid) filter (where l.method is distinct from 'cash' and l.payout_type is distinct from 'Spiff'), 0) as paid_oem
  from rn_spiff_lines l
  join rn_spiff_runs r on r.id = l.run_id
  group by l.account_id, l.employee_id
) person
group by account_id;
create index on rn_spiff_lines (account_id);

create table rn_spiff_rates (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid references accounts on delete cascade,
  kind text not null default 'token' check (kind in ('token', 'cap')),
  colour text not null check (colour in ('black', 'platinum', 'orange', 'green', 'red', 'blue')),
  unit_value numeric not null check (unit_value >= 0),
  payout_type text,
  method text not null check (method in ('cash', 'card')),
  funded_by text not null check (funded_by in ('account', 'oem')),
  note text,
  updated_at timestamptz not null default now(),
  unique nulls not distinct (distributor_id, account_id, kind, colour)
);
create index on rn_spiff_rates (account_id);

-- The distributor's own values, those without a store, are read by whoever works there and written by no page.
alter table rn_spiff_rates enable row level security;
create policy reads on rn_spiff_rates for select using (distributor_id = (select private.my_distributor()) and (select private.works())
  and (account_id is null or account_id in (select * from private.worked_accounts())));
create policy store_workers on rn_spiff_rates using (account_id in (select * from private.worked_accounts())) with check (private.check(
  distributor_id = (select private.my_distributor()) and account_id in (select * from private.worked_accounts()),
  'That store is outside your reach.'));

create function private.tk_rate_gate() returns trigger language plpgsql as $$
begin
  -- An admin removes a store with all that hangs on it.
  perform private.check(private.may('approve_spiff_change') or tg_op = 'DELETE' and private.is_admin(),
                        'What a token is worth changes only with the distributor''s approval.');
  return coalesce(new, old);
end $$;
create trigger rn_tk_rate_gate before insert or update or delete on rn_spiff_rates for each row
  when (private.from_page()) execute function private.tk_rate_gate();

create table rn_account_spiff_columns (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  staff_group text not null check (staff_group in ('advisor', 'technician')),
  ord integer not null default 0,
  rate numeric not null default 0,
  kind text not null default 'incentive' check (kind in ('incentive', 'token', 'cap')),
  colour text check (colour in ('black', 'orange', 'red', 'blue')),
  payout_type text not null default 'Spiff',
  label text,
  locked boolean not null default false,
  product_id uuid references rn_products on delete set null,
  created_at timestamptz not null default now()
);
create index on rn_account_spiff_columns (account_id);
create index on rn_account_spiff_columns (distributor_id);
-- Pages look for these two names in a refusal.
create unique index rn_spiffcol_band_uniq on rn_account_spiff_columns (account_id, staff_group, payout_type, rate)
  where kind = 'incentive' and product_id is null;
create unique index rn_spiffcol_prod_uniq on rn_account_spiff_columns (account_id, staff_group, product_id) where product_id is not null;

alter table rn_account_spiff_columns enable row level security;
call private.store_workers_write('rn_account_spiff_columns');

-- Whoever may not decide what a token is worth still builds the grid: its token columns take the value in force.
create function private.tk_col_gate() returns trigger language plpgsql as $$
begin
  if private.may('approve_spiff_change') then return new; end if;
  if tg_op = 'INSERT' and new.kind = 'token' then
    new.rate := (select unit_value from rn_spiff_rates r
                 where r.distributor_id = new.distributor_id and r.kind = 'token' and r.colour = new.colour
                   and (r.account_id = new.account_id or r.account_id is null)
                 order by r.account_id nulls last limit 1);
  end if;
  perform private.check(case when tg_op = 'INSERT' then new.kind <> 'token' or new.rate is not null
                             when 'token' not in (old.kind, new.kind) then true
                             else (new.account_id, new.rate, new.kind, new.colour)
                               is not distinct from (old.account_id, old.rate, old.kind, old.colour) end,
                        'What a token is worth changes only with the distributor''s approval.');
  return new;
end $$;
create trigger rn_tk_col_gate before insert or update on rn_account_spiff_columns for each row
  when (private.from_page()) execute function private.tk_col_gate();
