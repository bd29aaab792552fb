-- One signed movement of one part at one location: above 0 it arrives, below 0 it leaves.
create table rn_stock_moves (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  location_id uuid not null references rn_stock_locations on delete restrict,
  product_id uuid,
  part_no text not null,
  qty numeric(12,3) not null,
  reason text not null check (reason in ('count', 'purchase', 'transfer', 'load', 'sale', 'return', 'placement')),
  stock_doc_id uuid,
  invoice_id uuid,
  equipment_id uuid,
  counted numeric(12,3),
  expected numeric(12,3),
  note text,
  created_by uuid,
  occurred_at timestamptz not null default now(),
  created_at timestamptz not null default now(),
  foreign key (distributor_id, equipment_id) references rn_account_equipment(distributor_id, id) on delete set null (equipment_id),
  foreign key (distributor_id, invoice_id) references rn_invoices(distributor_id, id) on delete set null (invoice_id),
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id),
  foreign key (distributor_id, stock_doc_id) references rn_stock_docs(distributor_id, id) on delete restrict
);
call private.guard_figures('rn_stock_moves');
alter table rn_stock_moves enable row level security;

create policy reads on rn_stock_moves for select using (distributor_id = (select private.my_distributor()) and (
  (select private.is_admin())
  or location_id = any ((select private.seen_locations())::uuid[])
  or reason = 'transfer' and exists (select from rn_stock_docs d where d.id = stock_doc_id)
  or equipment_id in (select * from private.my_machines())));
create policy adds on rn_stock_moves for insert with check (distributor_id = (select private.my_distributor()));

-- Taken out again with the customer's document, or when a machine's paper could not be finished.
create policy removes on rn_stock_moves for delete using (distributor_id = (select private.my_distributor()) and (
  invoice_id is not null and (select private.is_admin())
  or equipment_id is not null and not private.has_moved_since(equipment_id, created_at) and exists (
    select from rn_stock_docs d
    where d.id = stock_doc_id and d.kind = 'equipment' and d.created_by = (select auth.uid()) and d.created_at > now() - interval '1 day')));

create index on rn_stock_moves (location_id, part_no);
create index on rn_stock_moves (stock_doc_id);
create index on rn_stock_moves (invoice_id);
create index on rn_stock_moves (equipment_id);
create index on rn_stock_moves (location_id, reason, occurred_at);

-- Goods that went out under two numbers may be one part by now. What comes back from a transfer that was not wanted hangs on none.
create unique index rn_stock_moves_transfer_once on rn_stock_moves (stock_doc_id, location_id, part_no, product_id) nulls not distinct
  where reason = 'transfer' and stock_doc_id is not null;

create or replace trigger rn_stock_moves_05_id before update of id on rn_stock_moves for each row when (new.id <> old.id) execute function private.keep_id();
create trigger rn_stock_moves_20_stamp before insert on rn_stock_moves
  for each row when (auth.uid() is not null) execute function private.stamp_stock_move();

-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create trigger rn_stock_moves_31_login after insert on rn_stock_moves for each row execute function private.own_login('created_by');

-- Looks at all movements of a statement together, after they are written: of two devices that receive one load at once, the second waits
-- here for the ticket and then finds the first one's movements.
create trigger rn_stock_moves_30_guard after insert on rn_stock_moves referencing new table as written
  for each statement when (private.from_page()) execute function private.guard_stock_moves();

-- Those who move something at a location take turns from here on: so nobody waits for a part that is held by somebody who waits for theirs, and
-- sums that are added up anew miss nothing. A load moves its van before the warehouse; so does whoever moves things at several.
create trigger rn_stock_moves_40_stock_delete after delete on rn_stock_moves referencing old table as was
  for each statement execute function private.keep_stock();
create trigger rn_stock_moves_40_stock_insert after insert on rn_stock_moves referencing new table as written
  for each statement execute function private.keep_stock();
create trigger rn_stock_moves_40_stock_update after update on rn_stock_moves referencing old table as was new table as written
  for each statement execute function private.keep_stock();

-- A count tells what lay there at its moment. What is booked later and happened before it, or is taken out again, changes how much the count has
-- found missing, and not what there is.
create trigger rn_stock_moves_41_settle_delete after delete on rn_stock_moves referencing old table as moved
  for each statement execute function private.settle_counts();

-- Once the place is theirs.
create trigger rn_stock_moves_41_settle_insert after insert on rn_stock_moves referencing new table as moved
  for each statement execute function private.settle_counts();

-- A count says what is there. Measured against a ledger that has moved since, it would leave something else.
create trigger rn_stock_moves_50_count after insert on rn_stock_moves referencing new table as written
  for each statement when (private.from_page()) execute function private.guard_count();

-- Once they were held against their paper.
create trigger rn_stock_moves_60_name after insert on rn_stock_moves referencing new table as written
  for each statement execute function private.name_goods();
