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

-- Ink is written once and comes off only as a whole; each clearing stays on record. Under ink nothing changes but when it was printed.
create function private.equipment_ink_guard() returns trigger language plpgsql as $$
declare
  was_inked constant boolean := old.signature is not null or old.signed_on_paper;
  inked constant boolean := new.signature is not null or new.signed_on_paper;
  wording constant text[] := '{jurisdiction,terms_id,terms_title,terms_body}';
  party constant text[] := '{account_id,agreement_date,customer_no,bill_to_name,bill_to_address,bill_to_city,bill_to_state,bill_to_postal_code}';
  changed text[];
begin
  if tg_table_name = 'rn_equipment_agreements' then new.account_name := old.account_name; end if;
  new.signature_cleared_at := old.signature_cleared_at;
  new.signature_cleared_by := old.signature_cleared_by;
  new.signature_clears := old.signature_clears;
  changed := array(select key from jsonb_each(to_jsonb(new) - '{printed_at,updated_at}'::text[]) where value <> to_jsonb(old) -> key);

  perform private.check('account_id' <> all (changed) or not exists (select from rn_account_equipment where old.id in (agreement_id, return_id)),
    'This paper is for machines at another store.');
  if was_inked and inked then
    perform private.check(changed <@ wording, 'This document is already signed. Clear the signature first, then sign again.');
  elsif was_inked then
    new.signature_cleared_at := now();
    new.signature_cleared_by := auth.uid();
    new.signature_clears := old.signature_clears + 1;
    new.signed_at := null;
    -- The next signing starts from the name and title of this one.
    new.signed_name := old.signed_name;
    new.signed_title := old.signed_title;
    new.status := case when old.status in ('draft', 'signed') then 'issued' else old.status end;
  end if;
  if tg_table_name = 'rn_equipment_agreements' and (old.status <> 'draft' or was_inked) then
    perform private.check((new.status <> 'draft' or old.status = 'draft') and not changed && (wording || party),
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

-- Whether somebody has signed for the machines on this agreement.
create function private.is_signed_for(agreement uuid) returns boolean
language sql stable security definer set search_path = public, pg_temp as $$
  select exists (select from rn_equipment_agreements where id = agreement and (signature is not null or signed_on_paper)) $$;

-- A machine joins paper of its own store while nobody has signed it. The paper is held until then: somebody may be signing it.
create function private.join_paper(papers regclass, paper uuid, store uuid) returns void language plpgsql as $$
declare
  inked boolean;
begin
  execute format('select signature is not null or signed_on_paper from %s where id = $1 and account_id = $2 for share', papers)
    into inked using paper, store;
  perform private.check(inked is not null, 'This paper is for machines at another store.');
  perform private.check(not inked, 'This paper is signed already, so no machine can join it.');
end $$;

create function private.guard_machine() returns trigger language plpgsql as $$
declare
  -- What still changes of a machine that was signed for: its names, and how it comes back.
  free constant text[] := '{description,serial_no,note,return_id,removed_on,returned_condition,fittings_complete,fittings_missing,removed_note,updated_at}';
begin
  -- What it is and where it was placed decide what comes back to which van.
  if tg_op = 'UPDATE' then
    new.part_no := old.part_no; new.territory_id := old.territory_id;
    new.account_id := old.account_id; new.account_name := old.account_name;
  end if;
  -- Whatever names a document as its sale goes when that document is voided, and keeps the machines really sold on it from being written.
  new.invoice_id := old.invoice_id;
  if tg_op = 'UPDATE' and private.is_signed_for(old.agreement_id) then
    perform private.check(new.agreement_id is not distinct from old.agreement_id, 'This machine is on a signed agreement and stays on it.');
    perform private.check(to_jsonb(new) - free = to_jsonb(old) - free, 'This machine is on a signed agreement, so its figures can no longer change.');
  end if;
  if new.agreement_id <> old.agreement_id or old.agreement_id is null and new.agreement_id is not null then
    perform private.join_paper('rn_equipment_agreements', new.agreement_id, new.account_id);
  end if;
  if new.return_id <> old.return_id or old.return_id is null and new.return_id is not null then
    perform private.join_paper('rn_equipment_returns', new.return_id, new.account_id);
  end if;
  return new;
end $$;
create trigger rn_account_equipment_10_guard before insert or update on rn_account_equipment for each row
  when (private.from_page()) execute function private.guard_machine();

-- An admin removes a store with all that hangs on it.
create function private.keep_signed_machine() returns trigger language plpgsql as $$
begin
  perform private.check(private.is_admin() or not private.is_signed_for(old.agreement_id), 'This machine is on a signed agreement and stays on it.');
  return old;
end $$;
create trigger rn_account_equipment_10_delete before delete on rn_account_equipment for each row
  when (private.from_page()) execute function private.keep_signed_machine();
create trigger rn_account_equipment_20_stamp before insert on rn_account_equipment for each row execute function private.stamp_store();

-- What a machine cost is asked at every store, whatever lists its territory carries.
create policy machines on rn_price_list_items for select using (
  distributor_id = (select private.my_distributor()) and (select private.works())
  and price_list_id = (select s.equipment_price_list_id from rn_distributor_settings s where s.distributor_id = private.my_distributor())
  and product_id in (select id from rn_products where kind = 'equipment'));
