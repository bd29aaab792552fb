create table rn_equipment_agreements (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  account_name text,
  bill_to_name text,
  bill_to_address text,
  bill_to_city text,
  bill_to_state text,
  bill_to_postal_code text,
  customer_no text,
  jurisdiction text not null,
  agreement_date date not null,
  -- The day that decides on which check-in sheet the agreement stands: at first `agreement_date` or, if that was turned in already, the first day
  -- that wasn't.
  sheet_date date not null,
  terms_id uuid,
  terms_title text not null,
  terms_body text not null,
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
  unique (distributor_id, id),
  foreign key (distributor_id, terms_id) references rn_equipment_terms(distributor_id, id) on delete set null (terms_id)
);
call private.guard_figures('rn_equipment_agreements');
alter table rn_equipment_agreements enable row level security;

create policy store_workers on rn_equipment_agreements using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or distributor_id = (select private.administered()) or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or distributor_id = (select private.administered()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));
create policy admins_remove on rn_equipment_agreements as restrictive for delete using ((select private.is_admin()));

create index on rn_equipment_agreements (account_id, agreement_date);
create index on rn_equipment_agreements (distributor_id, sheet_date);

create or replace trigger rn_equipment_agreements_05_id before update of id on rn_equipment_agreements for each row when (new.id <> old.id) execute function private.keep_id();

-- New agreements and receipts for machines are unsigned: `rn_equipment_sign` signs them.
create trigger rn_equipment_agreements_10_new before insert on rn_equipment_agreements for each row
  when (private.from_page()) execute function private.guard_new_paper();

-- Trigger that notes the territory and the name of a new row's store, as far as the table has the columns `territory_id` and `account_name`. It
-- refuses a store of another distributor.
create trigger rn_equipment_agreements_20_stamp before insert on rn_equipment_agreements for each row execute function private.stamp_store();

-- Trigger for agreements and receipts on machines. A signature can't be changed, only taken off as a whole, and each clearing is recorded. As long as
-- the paper is signed, nothing else on it can change, except `printed_at`. An agreement that was issued keeps its wording, its date and its party,
-- even without a signature.
create trigger rn_equipment_ink_guard before update on rn_equipment_agreements for each row
  when (private.from_page()) execute function private.equipment_ink_guard();

-- Trigger that sets `sheet_date`, the day that decides on which check-in sheet an agreement on machines stands. An agreement on a sheet that was
-- turned in stays there, even if its date is corrected afterwards.
create trigger rn_equipment_sheet before insert or update of agreement_date on rn_equipment_agreements
  for each row execute function private.date_on_sheet();
