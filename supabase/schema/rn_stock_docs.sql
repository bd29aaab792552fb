-- Documents about stock: counts, receipts from suppliers, transfers between vans, loads, stock orders, and machines that were placed or came back
-- (`equipment`). What they have moved is in `rn_stock_moves`. The goods of a draft still count as stock of the place that gives them, even if
-- they are on their way.
create table rn_stock_docs (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  location_id uuid not null references rn_stock_locations on delete restrict,
  counterparty_location_id uuid,
  kind text not null check (kind in ('count', 'receipt', 'transfer', 'load', 'order', 'equipment')),
  status text not null check (status in ('draft', 'posted', 'void')),
  doc_date date not null default private.today(private.my_distributor()),
  notes text,
  created_by uuid,
  created_at timestamptz not null default now(),
  posted_at timestamptz,
  sent_at timestamptz,
  sent_by uuid,
  received_at timestamptz,
  received_by uuid,
  pulled_by uuid,
  pulled_at timestamptz,
  verified_by uuid,
  verified_at timestamptz,
  discard_requested_by uuid,
  discard_requested_at timestamptz,
  discard_requested_by_name text,
  -- The lines as the person who pulls or verifies a load has seen them, each with `id`, `qty_requested` and `qty_received`. They are compared with
  -- those on file, and not stored.
  seen jsonb,
  unique (distributor_id, id),
  check (status <> 'void' or kind = 'transfer'),
  foreign key (distributor_id, counterparty_location_id) references rn_stock_locations(distributor_id, id) on delete restrict
);
call private.guard_figures('rn_stock_docs');

-- Everybody who can read a document may try to change it. `private.guard_stock_doc` decides what each person may change, and refuses the rest with a
-- sentence that pages can show.
alter table rn_stock_docs enable row level security;

create policy seen on rn_stock_docs
  using (distributor_id = (select private.my_distributor()) and (
    location_id = any ((select private.seen_locations())::uuid[])
    or kind = 'transfer' and counterparty_location_id = any ((select private.seen_locations())::uuid[])
    or kind = 'load' and (select private.may('pull_bulk') or private.may('verify'))
    or kind = 'equipment' and created_by = (select auth.uid())))
  with check (distributor_id = (select private.my_distributor()));

create index on rn_stock_docs (location_id, kind, status);
create index on rn_stock_docs (counterparty_location_id);
create index on rn_stock_docs (distributor_id, kind, status);

create or replace trigger rn_stock_docs_05_id before update of id on rn_stock_docs for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to stock documents.
--   - Counts, receipts and documents about machines are posted as they are written, and never change.
--   - Loads and transfers begin as drafts, and then go from step to step (`private.guard_load`, `private.guard_transfer`). Nothing else on them can
--     change, except for a load's notes.
--   - Stock orders are refused, because they have functions of their own.
--   - A document can be deleted as long as it has moved no stock, and a transfer only until it is sent. Once a load is pulled, only the warehouse can
--     discard it, and only if the van has asked for that.
create trigger rn_stock_docs_10_guard before insert or update or delete on rn_stock_docs
  for each row when (private.from_page()) execute function private.guard_stock_doc();

-- Writes down who has signed a stock document, and when, by the database's clock. Documents that are written without a login, such as the
-- demonstration's, keep the signatures that they bring.
-- A load is on the van as soon as it's verified, unless the distributor wants the rep to receive it.
create trigger rn_stock_docs_20_stamp before insert or update on rn_stock_docs
  for each row execute function private.stamp_stock_doc();

-- If a load is discarded, or a transfer declined, goods that had left already come back to the place that gave them. No movement has taken them off
-- its stock yet. So they are only put back if somebody has counted that place without them meanwhile.
create trigger rn_stock_docs_30_discard before delete on rn_stock_docs
  for each row when (old.kind = 'load' and old.status = 'draft') execute function private.bring_back();

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_stock_docs_11_login after insert or update on rn_stock_docs
  for each row execute function private.own_login('created_by', 'pulled_by', 'verified_by', 'discard_requested_by');
create trigger rn_stock_docs_30_decline after update on rn_stock_docs
  for each row when (old.status = 'draft' and new.status = 'void') execute function private.bring_back();

-- Books a received load: its goods come out of the warehouse onto the van, with the special orders among them.
create trigger rn_stock_docs_30_load after update on rn_stock_docs
  for each row when (new.kind = 'load' and new.status = 'posted' and old.status = 'draft') execute function private.post_load();

-- Trigger for a new load ticket: puts the special orders onto it that wait in the warehouse for this van.
create trigger rn_stock_docs_30_specials after insert on rn_stock_docs
  for each row when (new.kind = 'load' and new.status = 'draft') execute function private.load_what_waits();

-- When a transfer between vans is received, the special orders among its goods are on the receiving van from then on, if that van serves their store.
create trigger rn_stock_docs_31_specials after update on rn_stock_docs
  for each row when (new.kind = 'transfer' and new.status = 'posted' and old.status = 'draft') execute function private.hand_special_orders_on();
