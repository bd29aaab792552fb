-- Movements of stock. Each row is one part at one place: with a `qty` above 0 the goods arrive there, below 0 they leave.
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

-- Admins can delete the movements of a store's document, because these go with it. The person who has moved a machine can delete that movement for a
-- day, in case its document could not be finished.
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

-- A transfer moves each of its parts once at each van. `product_id` belongs to the key because two parts that went out under different numbers may
-- have the same number by now. Goods that came back from a declined transfer have no `stock_doc_id`.
create unique index rn_stock_moves_transfer_once on rn_stock_moves (stock_doc_id, location_id, part_no, product_id) nulls not distinct
  where reason = 'transfer' and stock_doc_id is not null;

create or replace trigger rn_stock_moves_05_id before update of id on rn_stock_moves for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for movements of stock: notes when the goods changed places (`occurred_at`). Counts and other movements at a place wait for each other.
create trigger rn_stock_moves_20_stamp before insert on rn_stock_moves
  for each row when (auth.uid() is not null) execute function private.stamp_stock_move();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_stock_moves_31_login after insert on rn_stock_moves for each row execute function private.own_login('created_by');

-- Refuses movements that don't fit their document. It looks at all movements of a statement together, after they are written, because a transfer has
-- to move the same goods at both vans. If two devices receive the same load at once, the second one waits here for the load's row, and then finds the
-- movements of the first.
create trigger rn_stock_moves_30_guard after insert on rn_stock_moves referencing new table as written
  for each statement when (private.from_page()) execute function private.guard_stock_moves();

-- Keeps `private.stock` up to date with the movements. Whoever moves stock at a place locks the place first. Otherwise two people could each wait for
-- a part that the other one has locked, and a sum that is computed anew could miss a movement. Vans are locked before the warehouse, because a load
-- moves the stock of its van first.
create trigger rn_stock_moves_40_stock_delete after delete on rn_stock_moves referencing old table as was
  for each statement execute function private.keep_stock();
create trigger rn_stock_moves_40_stock_insert after insert on rn_stock_moves referencing new table as written
  for each statement execute function private.keep_stock();
create trigger rn_stock_moves_40_stock_update after update on rn_stock_moves referencing old table as was new table as written
  for each statement execute function private.keep_stock();

-- A count tells what lay in a place at the moment of the count. If something moved before that, but the movement is only written or deleted
-- afterwards, it changes how much the count has found missing, and not how much there is.
create trigger rn_stock_moves_41_settle_delete after delete on rn_stock_moves referencing old table as moved
  for each statement execute function private.settle_counts();

-- Counts are corrected only after `private.keep_stock` has locked the place.
create trigger rn_stock_moves_41_settle_insert after insert on rn_stock_moves referencing new table as moved
  for each statement execute function private.settle_counts();

-- Refuses a count after which the place would not hold what was counted, because stock has moved since the count was begun.
create trigger rn_stock_moves_50_count after insert on rn_stock_moves referencing new table as written
  for each statement when (private.from_page()) execute function private.guard_count();

-- Part numbers are corrected only after `rn_stock_moves_30_guard` has compared the movements with their document.
create trigger rn_stock_moves_60_name after insert on rn_stock_moves referencing new table as written
  for each statement execute function private.name_goods();
