-- What a store's people are paid: a run a week, a line a payment, the grid they are typed in, and what a token is worth.

-- Trigger that notes the territory and the name of a new row's store, as far as the table has the columns `territory_id` and `account_name`. It
-- refuses a store of another distributor.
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
create function private.keep_run_year() returns trigger language plpgsql as $$
begin
  perform private.check_year(new.week_ending, new.distributor_id);
  return new;
end $$;
create trigger rn_spiff_runs_11_year before insert or update of week_ending on rn_spiff_runs
  for each row when (private.from_page()) execute function private.keep_run_year();
-- A new run notes the territory that its store is on. A copy that `rn_spiff_move` makes for another week keeps the territory of the first run.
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
  -- The column (`rn_account_spiff_columns`) in which the payout was typed. No foreign key, because payouts stay when their column is deleted.
  column_id uuid,
  qty numeric,
  unit_value numeric,
  earned numeric(12, 2) not null default 0,
  paid numeric(12, 2) not null default 0,
  -- The week on whose check-in sheet the payout stands, if that isn't the week of its run.
  claim_week date,
  -- The turned-in sheet that has claimed the payout.
  claimed_on uuid references rn_week_checkins on delete set null,
  -- For payouts by the bank: the week in whose list the payout stood when its sheet was turned in.
  list_week date,
  created_at timestamptz not null default now()
);
create index on rn_spiff_lines (run_id);
create index on rn_spiff_lines (account_id, claim_week) where claim_week is not null;
create index on rn_spiff_lines (claimed_on) where claimed_on is not null;
create index on rn_spiff_lines (account_id);
create index on rn_spiff_lines (employee_id);
create index on rn_spiff_lines (distributor_id);

alter table rn_spiff_lines enable row level security;
call private.store_workers_write('rn_spiff_lines');

create function private.spiff_line_store() returns trigger language plpgsql as $$
begin
  -- The sheets say that by themselves.
  if private.from_page() then new.claimed_on := old.claimed_on; new.list_week := old.list_week; end if;
  -- What is paid after its week was turned in goes with the next sheet.
  if tg_op = 'INSERT' then
    new.claim_week := coalesce(new.claim_week, (
      select nullif(private.open_week(week_ending, account_id), week_ending) from rn_spiff_runs where id = new.run_id));
  end if;
  perform private.check((tg_op = 'INSERT' or new.account_id = old.account_id)
    and exists (select from rn_spiff_runs r where r.id = new.run_id and r.account_id = new.account_id and r.distributor_id = new.distributor_id),
    'These payouts belong to another store.');
  -- The bank would pay a stranger's card.
  perform private.check(new.employee_id is null or new.employee_id = old.employee_id
    or exists (select from rn_account_employees where id = new.employee_id and account_id = new.account_id),
    'This person belongs to another store.');
  return new;
end $$;
create trigger rn_spiff_lines_10_store
  before insert or update of run_id, account_id, distributor_id, employee_id, claimed_on, list_week on rn_spiff_lines
  for each row execute function private.spiff_line_store();
create trigger rn_spiff_lines_20_stamp before insert on rn_spiff_lines for each row execute function private.stamp_store();

-- Payouts that a turned-in sheet has claimed can only be changed or deleted by admins. Others correct them with a further payout. Lines that the
-- database deletes together with their run aren't checked by themselves, so the run is checked, too.
create function private.keep_claimed_payouts() returns trigger language plpgsql as $$
begin
  perform private.check(private.is_admin() or tg_table_name = 'rn_spiff_runs' and not exists (
    select from rn_spiff_lines where run_id = old.id and claimed_on is not null),
    'This week has been turned in, so its payouts can no longer change.');
  return coalesce(new, old);
end $$;
create trigger rn_spiff_lines_10_claimed
  before delete or update of employee_id, payee_name, payout_type, method, colour, qty, paid on rn_spiff_lines
  for each row when (old.claimed_on is not null and private.from_page()) execute function private.keep_claimed_payouts();
create trigger rn_spiff_runs_10_claimed before delete on rn_spiff_runs
  for each row when (private.from_page()) execute function private.keep_claimed_payouts();

-- Payouts, each with the week on whose check-in sheet it stands (`week_ending`), and the one that it was saved for (`paid_week`).
create view rn_sheet_payouts with (security_invoker = true) as
select l.id, r.account_id, r.week_ending, r.week_ending as paid_week, run_id, employee_id, payee_name, payout_type, method, colour, qty, paid,
       claimed_on, list_week
from rn_spiff_runs r
join rn_spiff_lines l on l.run_id = r.id
where claim_week is null
union all
select l.id, l.account_id, claim_week, r.week_ending, run_id, employee_id, payee_name, payout_type, method, colour, qty, paid, claimed_on, list_week
from rn_spiff_lines l
join rn_spiff_runs r on r.id = l.run_id
where claim_week is not null;

-- The amount for "Rings" on a turned-in sheet: the cash payouts that it has claimed, less the Rings of earlier weeks that it claims, too.
create function private.rings_due(sheet rn_week_checkins) returns numeric language sql stable as $$
  select coalesce((select sum(paid) from rn_spiff_lines where claimed_on = sheet.id and method = 'cash'), 0)
    - coalesce((select sum(exp_rings) from rn_week_checkins where territory_id = sheet.territory_id and claim_week = sheet.week_ending), 0) $$;

-- The first day of a territory's first pay period. Anything older stands on no check-in sheet.
create function private.periods_began(territory uuid) returns date language sql stable as $$
  select coalesce(s.periods_began_on, t.periods_began_on) from territories t left join rn_distributor_settings s using (distributor_id)
  where t.id = territory $$;

-- Every dollar that a rep is owed stands on one turned-in sheet, and none changes by what happens on another. A sheet claims the cash of its weeks,
-- wherever that is counted since, and what was saved for earlier ones; reopened, it lets go of them. A week that a later sheet has claimed leaves
-- everything there when it is turned in by itself.
create function private.claim_cash() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  before date;
  since date;
  filed date;
  later date;
  stores uuid[];
  began constant date := private.periods_began(new.territory_id);
begin
  -- Cash that is just being written belongs to this sheet, or sees that it is turned in.
  perform pg_advisory_xact_lock(hashtextextended('cash ' || new.territory_id, 0));
  if new.submitted_at is null then
    -- Rings follow the cash again, unless they were typed otherwise.
    update rn_week_checkins set exp_rings = nullif(exp_rings, private.rings_due(new)) where id = new.id and claim_week is null;
    -- The bank's lists of turned-in weeks stay as they are, also those that a store has left behind.
    update rn_spiff_lines set claimed_on = null, list_week = null
    where claimed_on in (select id from rn_week_checkins where territory_id = new.territory_id and submitted_at is null)
      and not private.is_told(list_week, account_id);
    update rn_week_checkins s set claim_week = null
    where territory_id = new.territory_id and submitted_at is null and claim_week is not null and not exists (
      select from rn_week_checkins
      where territory_id = s.territory_id and submitted_at is not null and week_ending between s.week_ending and s.claim_week);
    -- Paper that is void or without ink since is no sale there any more, unless another territory's sheet has taken it off.
    update rn_invoices set off_week = null
    where distributor_id = new.distributor_id and off_week is not null and not private.is_told(coalesce(claim_week, week_ending), account_id)
      and not private.is_told(off_week, account_id);
    return null;
  end if;

  before := (select max(week_ending) from rn_week_checkins
             where territory_id = new.territory_id and submitted_at is not null and week_ending < new.week_ending);
  since := coalesce(before + 1, case when began <= new.week_ending then began end, new.week_ending - 3);
  filed := coalesce(before + 4, since);
  stores := array(
    select id from accounts where territory_id = new.territory_id
    union select account_id from private.left_territories where territory_id = new.territory_id);
  update rn_week_checkins set covers_since = since where id = new.id;
  update rn_spiff_lines l
  set claimed_on = coalesce(claim.id, new.id),
      claim_week = case when claim.week_ending > new.week_ending then claim.week_ending else l.claim_week end,
      -- What was counted in a week that was closed before stands apart in its list for good.
      list_week = case when l.claimed_on is not null then l.list_week
                       when l.method is distinct from 'cash' and p.paid_week = p.week_ending then p.paid_week end
  from rn_sheet_payouts p
  -- One that was reopened has let go: its store may have moved since.
  left join rn_week_checkins claim on claim.id = p.claimed_on and claim.submitted_at is not null
  where l.id = p.id and p.account_id = any (stores) and private.sheet_of(p.account_id, p.week_ending) = new.territory_id
    and (l.claimed_on is not null or new.claim_week is null)
    and p.week_ending between filed and new.week_ending + 3;
  if new.claim_week is null then
    update rn_week_checkins set claim_week = new.week_ending
    where territory_id = new.territory_id
      and coalesce(claim_week, case when submitted_at is null then week_ending end) between since and new.week_ending - 1;
    update rn_week_checkins set exp_rings = nullif(private.rings_due(new), 0) where id = new.id and exp_rings is null;
  end if;

  -- What a later sheet was turned in for stays on that one.
  later := (select min(week_ending) from rn_week_checkins
            where territory_id = new.territory_id and submitted_at is not null and week_ending > new.week_ending and covers_since <= new.week_ending);
  if later is not null then
    -- What a store did that has left in between has no place there any more: it would go onto a sheet of its new territory.
    perform private.check(not exists (
      select from private.left_territories
      where territory_id = new.territory_id and until >= since and private.sheet_of(account_id, later) is distinct from new.territory_id),
      format('A store that has left since stands on the sheet of the week ending %s. Reopen that one first.', to_char(later, 'MM/DD/YYYY')));
    update rn_payments set week_ending = later
    where account_id = any (stores) and week_ending between filed and new.week_ending + 3 and private.sheet_of(account_id, week_ending) = new.territory_id;
    update rn_invoices set claim_week = later
    where account_id = any (stores) and coalesce(claim_week, week_ending) between filed and new.week_ending + 3 and delivered_at is not null
      and private.sheet_of(account_id, coalesce(claim_week, week_ending)) = new.territory_id;
    update rn_invoices set off_week = later
    where account_id = any (stores) and off_week between filed and new.week_ending + 3 and private.sheet_of(account_id, off_week) = new.territory_id;
    update rn_equipment_agreements set sheet_date = new.week_ending + 1
    where account_id = any (stores) and sheet_date between since and new.week_ending
      and private.sheet_of(account_id, sheet_date + 3) = new.territory_id;
  end if;
  return null;
end $$;
create trigger rn_week_checkins_30_cash_new after insert on rn_week_checkins
  for each row when (new.submitted_at is not null) execute function private.claim_cash();
create trigger rn_week_checkins_30_cash after update on rn_week_checkins
  for each row when ((new.submitted_at is null) <> (old.submitted_at is null)) execute function private.claim_cash();

-- When a store moves to another territory, what its old territory has turned in stays on that territory's check-in sheets. The store takes the rest
-- along, onto open sheets: its new territory may have turned in the same weeks already.
create function private.take_sheet_along() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stays date := private.left_behind(new.id);
  closed date;
begin
  perform pg_advisory_xact_lock_shared(hashtextextended('cash ' || place, 0)) from unnest(array[old.territory_id, new.territory_id]) place;
  insert into private.left_territories (account_id, until, territory_id)
  select new.id, until, old.territory_id from private.closed_until(old.territory_id) until where until > coalesce(stays, '-infinity');
  stays := coalesce(greatest(private.left_behind(new.id), private.periods_began(old.territory_id) - 1), '-infinity');
  closed := private.closed_for(new.id);
  -- The first period of a new territory has what comes along, too.
  update territories set periods_began_on = stays + 1
  where id = new.territory_id and periods_began_on > stays + 1 and isfinite(stays) and private.closed_until(id) is null;

  update rn_spiff_lines l set claim_week = nullif(private.open_week(coalesce(l.claim_week, r.week_ending), new.id), r.week_ending)
  from rn_spiff_runs r
  where r.id = l.run_id and l.account_id = new.id
    and (coalesce(l.claim_week, r.week_ending) > stays + 3 or method = 'cash' and claimed_on is null);
  -- Some are filed three days off their week.
  update rn_payments set week_ending = private.open_week(week_ending, new.id)
  where account_id = new.id and week_ending between stays + 4 and closed + 3;
  update rn_invoices set claim_week = nullif(private.open_week(coalesce(claim_week, week_ending), new.id), week_ending)
  where account_id = new.id and coalesce(claim_week, week_ending) between stays + 4 and closed + 3 and delivered_at is not null;
  update rn_invoices set off_week = private.open_week(off_week, new.id) where account_id = new.id and off_week between stays + 4 and closed + 3;
  update rn_equipment_agreements set sheet_date = closed + 1 where account_id = new.id and sheet_date between stays + 1 and closed;
  return null;
end $$;
create trigger rn_accounts_30_sheet after update of territory_id on accounts
  for each row when (new.territory_id is distinct from old.territory_id) execute function private.take_sheet_along();

-- Locks the weeks of a check-in sheet's territory. Turning in or reopening a sheet begins with this, because the other sheets there change, too.
create function private.hold_weeks(sheet uuid) returns void language plpgsql as $$
begin
  perform private.hold();
  perform pg_advisory_xact_lock(hashtextextended('cash ' || territory_id, 0)) from rn_week_checkins where id = sheet;
end $$;

-- Turns in a check-in sheet. Refuses if the sheet would claim another sum than the person saw. Sent again, it changes nothing.
--   p_total  all that the sheet claims: its expenses, and those of earlier weeks that are turned in with it
--   p_cash   what is due for cash payouts (`private.rings_due`), whatever was typed for "Rings"
create function rn_sheet_turn_in(p_sheet uuid, p_total numeric, p_cash numeric) returns void language plpgsql as $$
declare
  sheet rn_week_checkins;
  total numeric;
  cash numeric;
begin
  perform private.hold_weeks(p_sheet);
  -- With this, a trigger has the sheet claim its payouts and expenses (`private.claim_cash`). The sums below are those of what it has claimed.
  update rn_week_checkins set submitted_at = now(), submitted_by = auth.uid(), updated_at = now()
  where id = p_sheet and submitted_at is null returning * into sheet;
  if not found then
    perform private.check(exists (select from rn_week_checkins where id = p_sheet), 'This territory''s sheet is not yours to fill in.');
    return;
  end if;
  select coalesce(sum(coalesce(exp_rings, 0) + coalesce(exp_auto, 0) + coalesce(exp_travel, 0) + coalesce(exp_gas, 0) + coalesce(exp_demo, 0)
    + coalesce((select sum(amount) from rn_week_checkin_items where checkin_id = c.id), 0)), 0)
  into total from rn_week_checkins c
  where id = sheet.id and claim_week is null or territory_id = sheet.territory_id and claim_week = sheet.week_ending;
  cash := private.rings_due(sheet);
  perform private.check(total = p_total, format('The expenses come to %s by now, not to %s. Look them over, and turn the sheet in again.',
    private.money(total), private.money(p_total)));
  perform private.check(cash = p_cash, format('The cash payouts come to %s by now, not to %s. Look them over, and turn the sheet in again.',
    private.money(cash), private.money(p_cash)));
end $$;

-- Reopens a check-in sheet. `p_seen`: when it was turned in, as the person saw it. A sheet that was turned in again since stays as it is.
create function rn_sheet_reopen(p_sheet uuid, p_seen timestamptz) returns void language plpgsql as $$
begin
  perform private.hold_weeks(p_sheet);
  -- With this, a trigger has the sheet let go of what it has claimed (`private.claim_cash`).
  update rn_week_checkins set submitted_at = null, submitted_by = null, updated_at = now() where id = p_sheet and submitted_at = p_seen;
end $$;

-- People who have been paid can't be deleted, because their row has the number of the account that the money goes to. Admins may delete them: they
-- clear test data, and that deletes people before their payouts.
create function private.keep_paid_person() returns trigger language plpgsql as $$
begin
  perform private.check(private.is_admin() or not exists (select from rn_spiff_lines where employee_id = old.id),
    format('%s has been paid meanwhile. Save again, and they are retired.', old.name));
  return old;
end $$;
create trigger rn_account_employees_10_paid before delete on rn_account_employees for each row
  when (private.from_page()) execute function private.keep_paid_person();

-- What each store's people have earned and been paid in all. `paid_spiff` and `paid_oem`: how much came from each of the two incentive pots, without
-- cash. `people`: the last week in which each person was paid. The database adds this up, because a large store has 60,000 payouts a year.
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

-- Rows without a store are the distributor's own values. Reps, sales managers and admins read them, and no page writes them.
alter table rn_spiff_rates enable row level security;
create policy reads on rn_spiff_rates for select using (distributor_id = (select private.my_distributor()) and (select private.works())
  and (account_id is null or account_id in (select * from private.worked_accounts())));
create policy store_workers on rn_spiff_rates using (account_id in (select * from private.worked_accounts())) with check (private.check(
  distributor_id = (select private.my_distributor()) and account_id in (select * from private.worked_accounts()),
  'That store is outside your reach.'));

create function private.tk_rate_gate() returns trigger language plpgsql as $$
begin
  -- Admins may delete values even without this right, because they delete stores with all that belongs to them.
  perform private.check(private.may('approve_spiff_change') or tg_op = 'DELETE' and private.is_admin(),
                        'What a token is worth changes only with the distributor''s approval.');
  return coalesce(new, old);
end $$;
create trigger rn_tk_rate_gate before insert or update or delete on rn_spiff_rates for each row
  when (private.from_page()) execute function private.tk_rate_gate();

-- The columns of a store's incentive grid. Each says what is counted there for advisors or technicians, and what they are paid for one (`rate`).
create table rn_account_spiff_columns (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  staff_group text not null check (staff_group in ('advisor', 'technician')),
  ord integer not null default 0,
  rate numeric not null default 0,
  kind text not null default 'incentive' check (kind in ('incentive', 'token', 'cap')),
  colour text check (colour in ('black', 'orange', 'red', 'blue')),
  -- The pot that pays: `Spiff` or, for OEM money, the name of a manufacturer. `rn_spiff_pot` and pages tell the two pots apart by the word `Spiff`.
  payout_type text not null default 'Spiff',
  label text,
  locked boolean not null default false,
  product_id uuid references rn_products on delete set null,
  created_at timestamptz not null default now()
);
create index on rn_account_spiff_columns (account_id);
create index on rn_account_spiff_columns (distributor_id);
-- The page finds the names of these two indexes in errors, and then says which column is on the grid already.
create unique index rn_spiffcol_band_uniq on rn_account_spiff_columns (account_id, staff_group, payout_type, rate)
  where kind = 'incentive' and product_id is null;
create unique index rn_spiffcol_prod_uniq on rn_account_spiff_columns (account_id, staff_group, product_id) where product_id is not null;

alter table rn_account_spiff_columns enable row level security;
call private.store_workers_write('rn_account_spiff_columns');

-- People without the right to decide what a token is worth can still build the incentive grid: a new token column gets the value that holds now, and
-- they can't change it.
create function private.tk_col_gate() returns trigger language plpgsql as $$
begin
  if private.may('approve_spiff_change') then return new; end if;
  if tg_op = 'INSERT' and new.kind = 'token' then
    perform private.lock_tokens(new.account_id);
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

-- A week's payouts

-- Lets only one transaction at a time write a store's payouts, so that each sees what the one before has written.
create function private.lock_payouts(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('payouts ' || store, 0)) $$;

-- Whether a run that is filed under the week ending `filed` counts in the week ending `week`. These may differ by up to three days, because the weeks
-- may have ended on another weekday when the run was filed.
create function private.counts_in(filed date, week date) returns boolean language sql immutable as $$
  select filed between week - 3 and week + 3 $$;

create function private.week_runs(store uuid, week date) returns setof rn_spiff_runs language sql stable as $$
  select * from rn_spiff_runs where account_id = store and private.counts_in(week_ending, week) order by created_at desc, id $$;

-- A store's payouts for a week: its runs, the newest first, and their lines. `claim_week`: once the week's check-in sheet is turned in, the later
-- week whose sheet gets the cash that is still paid for this one; null before.
create function rn_spiff_week(p_account uuid, p_week date) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'claim_week', nullif(private.open_week(p_week, p_account), p_week),
    'runs', (select coalesce(jsonb_agg(r order by created_at desc, id), '[]') from private.week_runs(p_account, p_week) r),
    'lines', (select coalesce(jsonb_agg(l order by payee_name, id), '[]') from rn_spiff_lines l
              where run_id in (select id from private.week_runs(p_account, p_week)))) $$;

-- Saves a store's payouts of one week, as they were typed into the boxes for its incentives. They replace those that were saved from these boxes
-- before. Answers the week as it is now, as `rn_spiff_week` does. If somebody has changed the week or turned in its sheet since the page read it,
-- nothing is saved: then `moved` is true, and `elsewhere` has the payouts of these boxes that are in another week now.
--   p_run    `account_id`, `week_ending`, `run_date`, `basis`, `source_file`, `period_start`, `period_end`
--   p_lines  what the boxes hold, under ids made on the device; none clears the week
--   p_seen   what these boxes may have on file, as lists of ids: the payouts that the page has read and, for each save that got no answer, those that
--            it sent
--   p_kept   the week's other payouts that the page has read; they stay as they are
create function rn_spiff_save(p_run jsonb, p_lines jsonb, p_seen jsonb default '[[]]', p_kept uuid[] default '{}') returns jsonb language plpgsql as $$
declare
  sent constant rn_spiff_runs := jsonb_populate_record(null::rn_spiff_runs, p_run);
  written constant uuid[] := array(select (l ->> 'id')::uuid from jsonb_array_elements(p_lines) l order by 1);
  seen constant uuid[] := array(select id::uuid from jsonb_array_elements(p_seen) s, jsonb_array_elements_text(s) id);
  stands uuid[];
  elsewhere jsonb;
  left_runs uuid[];
  run uuid;
  gone text;
begin
  perform private.work_store(sent.account_id);
  perform private.lock_payouts(sent.account_id);
  -- Lines that are just being moved here are waited for.
  perform from rn_spiff_runs where id in (select id from private.week_runs(sent.account_id, sent.week_ending)) order by id for update;
  stands := array(
    select id from rn_spiff_lines
    where run_id in (select id from private.week_runs(sent.account_id, sent.week_ending)) and id <> all (p_kept) order by id);

  -- Else it has landed before.
  if stands <> written then
    -- A save without an answer may have landed and been moved since: the week looks as it did before.
    select coalesce(jsonb_agg(l order by payee_name, id), '[]') into elsewhere from rn_spiff_lines l
    where account_id = sent.account_id and id = any (seen || written)
      and run_id not in (select id from private.week_runs(sent.account_id, sent.week_ending));
    if elsewhere <> '[]'
      -- Its sheet was turned in since: what that has claimed is corrected by a line of its own.
      or exists (select from rn_spiff_lines where id = any (stands) and claimed_on is not null)
      or not exists (select from jsonb_array_elements(p_seen) s where array(select id::uuid from jsonb_array_elements_text(s) id order by 1) = stands) then
      return rn_spiff_week(sent.account_id, sent.week_ending) || jsonb_build_object('moved', true, 'elsewhere', elsewhere);
    end if;
    select string_agg(distinct payee_name, ', ') into gone from jsonb_populate_recordset(null::rn_spiff_lines, p_lines) l
    where employee_id is not null and not exists (select from rn_account_employees e where e.id = l.employee_id and e.account_id = sent.account_id);
    perform private.check(gone is null, gone || ': no longer among this account''s people.');

    left_runs := array(select distinct run_id from rn_spiff_lines where id = any (stands));
    delete from rn_spiff_lines where id = any (stands);
    if written <> '{}' then
      select id into run from private.week_runs(sent.account_id, sent.week_ending) limit 1;
      if run is null then
        insert into rn_spiff_runs (distributor_id, account_id, run_date, week_ending, basis, source_file, period_start, period_end)
        values (private.my_distributor(), sent.account_id, sent.run_date, sent.week_ending, coalesce(sent.basis, 'counted'), sent.source_file,
                sent.period_start, sent.period_end)
        returning id into run;
      else
        update rn_spiff_runs set run_date = sent.run_date, week_ending = sent.week_ending, basis = coalesce(sent.basis, 'counted'),
          source_file = sent.source_file, period_start = sent.period_start, period_end = sent.period_end
        where id = run;
      end if;
      perform private.write_rows('rn_spiff_lines', (
        select jsonb_agg(l || jsonb_build_object(
          'run_id', run, 'distributor_id', private.my_distributor(), 'account_id', sent.account_id, 'claim_week', null, 'created_at', now()))
        from jsonb_array_elements(p_lines) l));
    end if;
    delete from rn_spiff_runs r where id = any (left_runs) and not exists (select from rn_spiff_lines where run_id = r.id);
  end if;
  return rn_spiff_week(sent.account_id, sent.week_ending) || '{"moved": false}';
end $$;

-- Moves payouts to another week: a whole run, or some of its lines, which join the run that the store has there. Refuses if somebody has changed the
-- run since the person saw it. Sent again, it changes nothing.
--   p_seen   the run's `updated_at`, as the person saw it
--   p_lines  the lines that move
--   p_stay   the run's other lines; if there are none, the run itself moves
create function rn_spiff_move(p_run uuid, p_seen timestamptz, p_lines uuid[], p_stay uuid[], p_week date) returns void language plpgsql as $$
declare
  store constant uuid := (select account_id from rn_spiff_runs where id = p_run);
  run rn_spiff_runs;
  there uuid;
begin
  -- Of a run that is gone nothing is known.
  perform private.work_store(store) where store is not null;
  perform private.lock_payouts(store);
  -- The answer to the first request was lost.
  if p_lines <> '{}' and p_lines <@ array(select id from rn_spiff_lines where run_id in (select id from private.week_runs(store, p_week))) then return; end if;

  select * into run from rn_spiff_runs where id = p_run for update;
  perform private.check(run.week_ending = p_week and p_stay = '{}' or run.updated_at = p_seen
    and array(select id from rn_spiff_lines where run_id = p_run order by id) = array(select unnest(p_lines || p_stay) order by 1),
    'This week was changed elsewhere meanwhile.');
  -- What is claimed already stays with the sheet that has done so.
  update rn_spiff_lines
  set claim_week = case when claimed_on is null then nullif(private.open_week(p_week, store), p_week) else coalesce(claim_week, run.week_ending) end
  where id = any (p_lines);
  if p_stay = '{}' then
    update rn_spiff_runs set week_ending = p_week where id = p_run;
    return;
  end if;

  select id into there from private.week_runs(store, p_week) order by run_date, id limit 1;
  if there is null then
    there := gen_random_uuid();
    insert into rn_spiff_runs
    select (jsonb_populate_record(run, jsonb_build_object('id', there, 'week_ending', p_week, 'created_at', now(), 'updated_at', now()))).*;
  end if;
  update rn_spiff_lines set run_id = there where id = any (p_lines);
  -- Whoever still sees them as they were has to look again.
  update rn_spiff_runs set updated_at = now() where id in (p_run, there);
end $$;

-- A week's payouts, each with the person who gets it, and all stores that the caller may read, in one answer. `p_from` and `p_to`: the first and the
-- last day under which payouts of the week are filed.
create function rn_payouts(p_from date, p_to date) returns json
language plpgsql stable set plan_cache_mode = force_custom_plan as $$
begin
  return (
    with payout as (
      select l.id, l.account_id, l.run_id, l.employee_id, l.payee_name, l.payout_type, l.method, l.colour, l.qty, l.paid,
             l.list_week, json_build_object('week_ending', case when method = 'cash' then l.week_ending else paid_week end) as rn_spiff_runs,
             e.person as rn_account_employees
      from rn_sheet_payouts l
      left join lateral (
        select to_json(p) as person
        from (select account_number, employee_id, address, city, state, postal_code, created_at, source, email, phone, dob
              from rn_account_employees where id = l.employee_id) p) e on true
      -- Cash counts in the week on whose check-in sheet it stands. The bank's list has all others in the week that they were saved for.
      where method = 'cash' and l.week_ending between p_from and p_to or method is distinct from 'cash' and paid_week between p_from and p_to
    )
    select json_build_object(
      'accounts', (select coalesce(json_agg(a order by name, id), '[]') from (
        select id, name, archived_at, territory_id from accounts where distributor_id = private.my_distributor()) a),
      'lines', (select coalesce(json_agg(payout order by payee_name, id), '[]') from payout)));
end $$;
