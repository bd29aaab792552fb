-- A store's advisors, technicians and parts people, with what the bank needs to pay them, such as the number of their payout account.
create table rn_account_employees (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  name text not null,
  kind text not null check (kind in ('advisor', 'technician', 'parts')),
  sort integer,
  source text not null default 'manual' check (source in ('manual', 'spiff-tab', 'signature', 'bank-sheet')),
  active boolean default true,
  account_number text,
  employee_id text,
  email text,
  phone text,
  address text,
  city text,
  state text,
  postal_code text,
  dob date,
  retired_at timestamptz,
  dms_aliases text[],
  created_at timestamptz not null default now(),
  updated_at timestamptz,
  unique (distributor_id, id)
);
call private.guard_figures('rn_account_employees');
alter table rn_account_employees enable row level security;

create policy store_workers on rn_account_employees using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));

create index on rn_account_employees (account_id);

create or replace trigger rn_account_employees_05_id before update of id on rn_account_employees for each row when (new.id <> old.id) execute function private.keep_id();

-- People who have been paid can't be deleted, because their row has the number of the account that the money goes to. Admins may delete them: they
-- clear test data, and that deletes people before their payouts.
create trigger rn_account_employees_10_paid before delete on rn_account_employees for each row
  when (private.from_page()) execute function private.keep_paid_person();

-- A person stays with their store, because payouts name them.
create trigger rn_account_employees_10_store before update of account_id on rn_account_employees for each row
  when (private.from_page()) execute function private.keep_store('This person belongs to another store.');
