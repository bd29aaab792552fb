-- Notes that somebody has copied a territory's payouts of a week for the bank. If they are corrected afterwards, a page can tell that the bank has
-- the old figures: these are in `private.bank_had`.
create table rn_payout_copies (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  -- Null for the payouts of stores that are on no territory.
  territory_id uuid,
  week_ending date not null,
  copied_at timestamptz not null default now(),
  -- The payouts as they were copied. Nobody reads them any more: they are in `private.bank_had` now.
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
