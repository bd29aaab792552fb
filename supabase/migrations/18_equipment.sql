-- The machines at the stores, lent or owned, and their paper. Both outlive their store, so none has a key to it.

-- The loan agreement's wording, a row for every wording that a state ever had.
create table rn_equipment_terms (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  jurisdiction text not null check (jurisdiction ~ '\S'),
  code text,
  title text not null,
  body text not null,
  active boolean not null default true,
  updated_at timestamptz not null default now()
);
create unique index on rn_equipment_terms (distributor_id, jurisdiction) where active;

alter table rn_equipment_terms enable row level security;
create policy reads on rn_equipment_terms for select
  using ((select private.works()) and distributor_id = (select private.my_distributor()));
call private.admins_write('rn_equipment_terms', 'Only a distributor admin sets the wording of the loan agreement.');

create function private.tidy_jurisdiction() returns trigger language plpgsql as $$
begin
  new.jurisdiction := upper(btrim(new.jurisdiction));
  return new;
end $$;
create trigger rn_equipment_terms_20_tidy before insert or update on rn_equipment_terms
  for each row execute function private.tidy_jurisdiction();

create table rn_equipment_agreements (
  id uuid primary key default gen_random_uuid(),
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
  terms_id uuid references rn_equipment_terms on delete set null,
  terms_title text not null,
  terms_body text not null,
  status text not null default 'draft' check (status in ('draft', 'issued', 'signed', 'void')),
  printed_at timestamptz,
  signature text,
  signed_on_paper boolean not null default false,
  signed_name text,
  signed_title text,
  signed_at timestamptz,
  signature_cleared_at timestamptz,
  signature_cleared_by uuid,
  signature_clears integer not null default 0,
  updated_at timestamptz not null default now()
);
create index on rn_equipment_agreements (account_id, agreement_date);
create index on rn_equipment_agreements (distributor_id, agreement_date);

alter table rn_equipment_agreements enable row level security;
call private.store_workers_write('rn_equipment_agreements', outlives => true);
create policy admins_remove on rn_equipment_agreements as restrictive for delete using ((select private.is_admin()));

-- The receipt for machines collected on one day. Its signature columns are those of an agreement: one routine signs both.
create table rn_equipment_returns (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  bill_to_name text,
  bill_to_address text,
  bill_to_city text,
  bill_to_state text,
  bill_to_postal_code text,
  customer_no text,
  return_date date not null,
  collected_by uuid,
  created_by uuid,
  status text not null default 'draft' check (status in ('draft', 'issued', 'signed', 'void')),
  printed_at timestamptz,
  signature text,
  signed_on_paper boolean not null default false,
  signed_name text,
  signed_title text,
  signed_at timestamptz,
  signature_cleared_at timestamptz,
  signature_cleared_by uuid,
  signature_clears integer not null default 0,
  updated_at timestamptz not null default now()
);
create index on rn_equipment_returns (account_id, return_date);
create index on rn_equipment_returns (distributor_id);

alter table rn_equipment_returns enable row level security;
call private.store_workers_write('rn_equipment_returns', outlives => true);
create policy admins_remove on rn_equipment_returns as restrictive for delete using ((select private.is_admin()));

-- Ink is written once and comes off only as a whole; each clearing stays on record.
create function private.equipment_ink_guard() returns trigger language plpgsql as $$
declare
  was_inked boolean := old.signature is not null or old.signed_on_paper;
  inked boolean := new.signature is not null or new.signed_on_paper;
  fixed constant text[] := '{signature,signed_on_paper,signed_name,signed_title,signed_at,status,agreement_date,return_date,account_id,
    customer_no,bill_to_name,bill_to_address,bill_to_city,bill_to_state,bill_to_postal_code}';
begin
  new.signature_cleared_at := old.signature_cleared_at;
  new.signature_cleared_by := old.signature_cleared_by;
  new.signature_clears := old.signature_clears;
  if was_inked and inked then
    perform private.check(not exists (select from unnest(fixed) name where to_jsonb(new) -> name is distinct from to_jsonb(old) -> name),
                          'This document is already signed. Clear the signature first, then sign again.');
  elsif was_inked then
    new.signature_cleared_at := now();
    new.signature_cleared_by := auth.uid();
    new.signature_clears := old.signature_clears + 1;
    new.signed_at := null;
    -- The next signing starts from the name and title of this one.
    new.signed_name := old.signed_name;
    new.signed_title := old.signed_title;
    new.status := case old.status when 'signed' then 'issued' else old.status end;
  end if;
  if tg_table_name = 'rn_equipment_agreements' and old.status <> 'draft' then
    perform private.check(new.status <> 'draft'
                          and (new.account_id, new.jurisdiction, new.agreement_date, new.terms_id, new.terms_title, new.terms_body,
                               new.bill_to_name, new.bill_to_address, new.bill_to_city, new.bill_to_state, new.bill_to_postal_code, new.customer_no)
                          is not distinct from
                              (old.account_id, old.jurisdiction, old.agreement_date, old.terms_id, old.terms_title, old.terms_body,
                               old.bill_to_name, old.bill_to_address, old.bill_to_city, old.bill_to_state, old.bill_to_postal_code, old.customer_no),
                          'This agreement has been issued: its wording and its party can no longer change.');
  end if;
  return new;
end $$;
create trigger rn_equipment_ink_guard before update on rn_equipment_agreements for each row
  when (private.from_page()) execute function private.equipment_ink_guard();
create trigger rn_equipment_ink_guard before update on rn_equipment_returns for each row
  when (private.from_page()) execute function private.equipment_ink_guard();

create trigger rn_equipment_agreements_20_stamp before insert on rn_equipment_agreements for each row execute function private.stamp_store();
-- A receipt has nothing to stamp, but its store has to stand with the distributor as well.
create trigger rn_equipment_returns_20_stamp before insert on rn_equipment_returns for each row execute function private.stamp_store();
create trigger rn_equipment_returns_10_login after insert or update on rn_equipment_returns for each row
  execute function private.own_login('collected_by', 'created_by');

-- One row a machine: five machines of one part are five rows.
create table rn_account_equipment (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  account_name text,
  territory_id uuid,
  part_no text not null,
  product_id uuid references rn_products on delete set null,
  description text,
  serial_no text,
  placed_on date,
  ownership text not null default 'loaned' check (ownership in ('loaned', 'owned')),
  cost numeric(12, 2),
  sold_price numeric(12, 2),
  sold_on date,
  invoice_id uuid references rn_invoices on delete cascade,
  source text not null default 'manual' check (source in ('manual', 'import', 'sale')),
  note text,
  agreement_id uuid references rn_equipment_agreements on delete set null,
  return_id uuid references rn_equipment_returns on delete set null,
  removed_on date,
  returned_condition text check (returned_condition in ('excellent', 'good', 'needs_work', 'unusable')),
  fittings_complete boolean,
  fittings_missing text,
  removed_note text,
  updated_at timestamptz not null default now()
);
create index on rn_account_equipment (account_id);
create index on rn_account_equipment (agreement_id);
create index on rn_account_equipment (return_id);
create index on rn_account_equipment (invoice_id);
create index on rn_account_equipment (distributor_id);
alter table rn_stock_moves add foreign key (equipment_id) references rn_account_equipment on delete set null;

alter table rn_account_equipment enable row level security;
call private.store_workers_write('rn_account_equipment', outlives => true);

create function private.guard_machine() returns trigger language plpgsql as $$
begin
  -- What it is and where it was placed decide what comes back to which van.
  if tg_op = 'UPDATE' then
    new.part_no := old.part_no; new.territory_id := old.territory_id;
    new.account_id := old.account_id; new.account_name := old.account_name;
  end if;
  -- Whatever names a document as its sale goes when that document is voided, and keeps the machines really sold on it from being written.
  new.invoice_id := old.invoice_id;
  perform private.check(new.agreement_id is not distinct from old.agreement_id or not exists (
    select from rn_equipment_agreements where id = old.agreement_id and (signature is not null or signed_on_paper)),
    'This machine is on a signed agreement and stays on it.');
  perform private.check(
    (new.agreement_id is not distinct from old.agreement_id or not exists (
      select from rn_equipment_agreements where id = new.agreement_id and (signature is not null or signed_on_paper)))
    and (new.return_id is not distinct from old.return_id or not exists (
      select from rn_equipment_returns where id = new.return_id and (signature is not null or signed_on_paper))),
    'This paper is signed already, so no machine can join it.');
  return new;
end $$;
create trigger rn_account_equipment_10_guard before insert or update on rn_account_equipment for each row
  when (private.from_page()) execute function private.guard_machine();
create trigger rn_account_equipment_20_stamp before insert on rn_account_equipment for each row execute function private.stamp_store();
