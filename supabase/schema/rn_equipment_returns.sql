-- The receipt for machines collected on one day. Its signature columns are those of an agreement: one routine signs both.
create table rn_equipment_returns (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  bill_to_name text,
  bill_to_address text,
  bill_to_city text,
  bill_to_state text,
  bill_to_postal_code text,
  customer_no text,
  return_date date not null,
  -- Machines that stood on it when it was signed, and went onto another receipt after their return was undone.
  undone jsonb not null default '[]',
  collected_by uuid,
  created_by uuid,
  status text not null default 'draft' check (status in ('draft', 'issued', 'signed', 'void')),
  printed_at timestamptz,
  signature text check (private.is_ink(signature)),
  signed_on_paper boolean not null default false,
  signed_name text,
  signed_title text,
  signed_at timestamptz,
  signature_cleared_at timestamptz,
  signature_cleared_by uuid,
  signature_clears integer not null default 0,
  updated_at timestamptz not null default now(),
  unique (distributor_id, id)
);
call private.guard_figures('rn_equipment_returns');
alter table rn_equipment_returns enable row level security;

create policy store_workers on rn_equipment_returns using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or distributor_id = (select private.administered()) or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or distributor_id = (select private.administered()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));
create policy admins_remove on rn_equipment_returns as restrictive for delete using ((select private.is_admin()));

create index on rn_equipment_returns (account_id, return_date);

-- Ink is written once and comes off only as a whole; each clearing stays on record. Under ink nothing changes but when it was printed.
create trigger rn_equipment_ink_guard before update on rn_equipment_returns for each row
  when (private.from_page()) execute function private.equipment_ink_guard();
create or replace trigger rn_equipment_returns_05_id before update of id on rn_equipment_returns for each row when (new.id <> old.id) execute function private.keep_id();
create trigger rn_equipment_returns_10_new before insert on rn_equipment_returns for each row
  when (private.from_page()) execute function private.guard_new_paper();

-- A receipt has nothing to stamp, but its store has to stand with the distributor as well.
create trigger rn_equipment_returns_20_stamp before insert on rn_equipment_returns for each row execute function private.stamp_store();

-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create trigger rn_equipment_returns_10_login after insert or update on rn_equipment_returns for each row
  execute function private.own_login('collected_by', 'created_by');
