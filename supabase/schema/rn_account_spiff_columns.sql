-- The columns of a store's incentive grid. Each says what is counted there for advisors or technicians, and what they are paid for one (`rate`).
create table rn_account_spiff_columns (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  staff_group text not null check (staff_group in ('advisor', 'technician')),
  ord integer not null default 0,
  rate numeric not null default 0 check (rate >= 0 or private.refuse_figure('rate', rate::text)) not valid,
  kind text not null default 'incentive' check (kind in ('incentive', 'token', 'cap')),
  colour text check (colour in ('black', 'orange', 'red', 'blue')),
  -- The pot that pays: `Spiff` or, for OEM money, the name of a manufacturer. `rn_spiff_pot` and pages tell the two pots apart by the word `Spiff`.
  payout_type text not null default 'Spiff',
  label text,
  locked boolean not null default false,
  product_id uuid,
  created_at timestamptz not null default now(),
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id)
);
call private.guard_figures('rn_account_spiff_columns');
alter table rn_account_spiff_columns enable row level security;

create policy store_workers on rn_account_spiff_columns using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));

create index on rn_account_spiff_columns (account_id);
create index on rn_account_spiff_columns (distributor_id);

-- The page finds the names of these two indexes in errors, and then says which column is on the grid already.
create unique index rn_spiffcol_band_uniq on rn_account_spiff_columns (account_id, staff_group, payout_type, rate)
  where kind = 'incentive' and product_id is null;
create unique index rn_spiffcol_prod_uniq on rn_account_spiff_columns (account_id, staff_group, product_id) where product_id is not null;

create or replace trigger rn_account_spiff_columns_05_id before update of id on rn_account_spiff_columns for each row when (new.id <> old.id) execute function private.keep_id();

-- People without the right to decide what a token is worth can still build the incentive grid: a new token column gets the value that holds now, and
-- they can't change it.
create trigger rn_tk_col_gate before insert or update on rn_account_spiff_columns for each row
  when (private.from_page()) execute function private.tk_col_gate();
