-- The receipt for machines that were collected from a store on one day. Its signature columns are those of `rn_equipment_agreements`, because
-- `rn_equipment_sign` signs both.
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
  -- Machines that this receipt still has to list, though they are on another one now: this one was signed or printed with them, but their return was
  -- undone, and they came back later. Each is a whole row of `rn_account_equipment`, as it was before it went onto the other receipt.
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

-- Trigger for agreements and receipts on machines. A signature can't be changed, only taken off as a whole, and each clearing is recorded. As long as
-- the paper is signed, nothing else on it can change, except `printed_at`. An agreement that was issued keeps its wording, its date and its party,
-- even without a signature.
create trigger rn_equipment_ink_guard before update on rn_equipment_returns for each row
  when (private.from_page()) execute function private.equipment_ink_guard();
create or replace trigger rn_equipment_returns_05_id before update of id on rn_equipment_returns for each row when (new.id <> old.id) execute function private.keep_id();

-- New agreements and receipts for machines are unsigned: `rn_equipment_sign` signs them.
create trigger rn_equipment_returns_10_new before insert on rn_equipment_returns for each row
  when (private.from_page()) execute function private.guard_new_paper();

-- A receipt has none of the columns that `private.stamp_store` fills. But the function also refuses a store of another distributor.
create trigger rn_equipment_returns_20_stamp before insert on rn_equipment_returns for each row execute function private.stamp_store();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_equipment_returns_10_login after insert or update on rn_equipment_returns for each row
  execute function private.own_login('collected_by', 'created_by');
