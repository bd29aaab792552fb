-- The machines that stores have or had, lent or their own. Each machine has a row: five machines of one part are five rows.
create table rn_account_equipment (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  account_name text,
  territory_id uuid,
  part_no text not null,
  product_id uuid,
  description text,
  serial_no text,
  placed_on date,
  ownership text not null default 'loaned' check (ownership in ('loaned', 'owned')),
  cost numeric(12,2),
  sold_price numeric(12,2),
  sold_on date,
  invoice_id uuid,
  source text not null default 'manual' check (source in ('manual', 'import', 'sale')),
  note text,
  agreement_id uuid,
  return_id uuid,
  removed_on date,
  returned_condition text check (returned_condition in ('excellent', 'good', 'needs_work', 'unusable')),
  fittings_complete boolean,
  fittings_missing text,
  removed_note text,
  updated_at timestamptz not null default now(),
  unique (distributor_id, id),
  foreign key (distributor_id, agreement_id) references rn_equipment_agreements(distributor_id, id) on delete set null (agreement_id),
  foreign key (distributor_id, invoice_id) references rn_invoices(distributor_id, id) on delete cascade,
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id),
  foreign key (distributor_id, return_id) references rn_equipment_returns(distributor_id, id) on delete set null (return_id),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete set null (territory_id)
);
call private.guard_figures('rn_account_equipment');
alter table rn_account_equipment enable row level security;

create policy store_workers on rn_account_equipment using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or distributor_id = (select private.administered()) or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or distributor_id = (select private.administered()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));

create index on rn_account_equipment (account_id);
create index on rn_account_equipment (agreement_id);
create index on rn_account_equipment (return_id);
create index on rn_account_equipment (invoice_id);

create or replace trigger rn_account_equipment_05_id before update of id on rn_account_equipment for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger that keeps a machine from being deleted while it is on a signed or printed agreement or receipt: the paper is drawn from its machines.
create trigger rn_account_equipment_10_delete before delete on rn_account_equipment for each row
  when (private.from_page()) execute function private.keep_listed_machine();

-- Guards what pages write to a machine at a store. Its part number and its store never change. Once its agreement is signed or printed, only the
-- columns in `free` can change. Once its receipt is signed or printed, what the receipt says about the machine can't change either.
create trigger rn_account_equipment_10_guard before insert or update on rn_account_equipment for each row
  when (private.from_page()) execute function private.guard_machine();

-- Trigger that notes the territory and the name of a new row's store, as far as the table has the columns `territory_id` and `account_name`. It
-- refuses a store of another distributor.
create trigger rn_account_equipment_20_stamp before insert on rn_account_equipment for each row execute function private.stamp_store();
