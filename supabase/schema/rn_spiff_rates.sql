create table rn_spiff_rates (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid,
  kind text not null default 'token' check (kind in ('token', 'cap')),
  colour text not null check (colour in ('black', 'platinum', 'orange', 'green', 'red', 'blue')),
  unit_value numeric not null check (unit_value >= 0),
  payout_type text,
  method text not null check (method in ('cash', 'card')),
  funded_by text not null check (funded_by in ('account', 'oem')),
  note text,
  updated_at timestamptz not null default now(),
  unique nulls not distinct (distributor_id, account_id, kind, colour),
  foreign key (distributor_id, account_id) references accounts(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_spiff_rates');

-- Rows without a store are the distributor's own values. Reps, sales managers and admins read them, and no page writes them.
alter table rn_spiff_rates enable row level security;

create policy reads on rn_spiff_rates for select using (distributor_id = (select private.my_distributor()) and (select private.works())
  and (account_id is null or account_id in (select * from private.worked_accounts())));
create policy store_workers on rn_spiff_rates using (account_id in (select * from private.worked_accounts())) with check (private.check(
  distributor_id = (select private.my_distributor()) and account_id in (select * from private.worked_accounts()),
  'That store is outside your reach.'));

create index on rn_spiff_rates (account_id);

create or replace trigger rn_spiff_rates_05_id before update of id on rn_spiff_rates for each row when (new.id <> old.id) execute function private.keep_id();
create trigger rn_tk_rate_gate before insert or update or delete on rn_spiff_rates for each row
  when (private.from_page()) execute function private.tk_rate_gate();
