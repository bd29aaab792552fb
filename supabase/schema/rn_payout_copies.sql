-- The payouts of a territory's week as somebody has copied them for the bank. What is corrected afterwards shows beside that: the bank has the old figures.
create table rn_payout_copies (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  -- None: of stores that are on no territory.
  territory_id uuid,
  week_ending date not null,
  copied_at timestamptz not null default now(),
  payouts jsonb,
  copied_by uuid,
  unique nulls not distinct (distributor_id, territory_id, week_ending, copied_by),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_payout_copies');
alter table rn_payout_copies enable row level security;

create policy reads on rn_payout_copies for select using (distributor_id = (select private.my_distributor())
  and (territory_id = any ((select private.worked_territories())::uuid[]) or territory_id is null and (select private.is_admin())));

create or replace trigger rn_payout_copies_05_id before update of id on rn_payout_copies for each row when (new.id <> old.id) execute function private.keep_id();
