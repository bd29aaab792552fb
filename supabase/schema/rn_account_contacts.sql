-- The people at a store with whom the distributor deals, each with a title (`role_label`), such as "Parts Manager".
create table rn_account_contacts (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  role_label text not null,
  name text,
  email text,
  sort integer,
  updated_at timestamptz,
  check (name is not null or email is not null)
);
call private.guard_figures('rn_account_contacts');
alter table rn_account_contacts enable row level security;

create policy store_workers on rn_account_contacts using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));

create index on rn_account_contacts (account_id);

create or replace trigger rn_account_contacts_05_id before update of id on rn_account_contacts for each row when (new.id <> old.id) execute function private.keep_id();
