-- The paper that movements hang on, or that asks for stock not moved yet.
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
  -- The lines that whoever pulls or verifies a load has before him, each with `id`, `qty_requested` and `qty_received`. Compared, not kept.
  seen jsonb,
  unique (distributor_id, id),
  check (status <> 'void' or kind = 'transfer'),
  foreign key (distributor_id, counterparty_location_id) references rn_stock_locations(distributor_id, id) on delete restrict
);
call private.guard_figures('rn_stock_docs');

-- Whoever reads a document may try to change it: the guard below knows what each may do, and answers with a sentence.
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
create trigger rn_stock_docs_10_guard before insert or update or delete on rn_stock_docs
  for each row when (private.from_page()) execute function private.guard_stock_doc();

-- Who signed, and the clock beside each signature. What the seed brings stands.
create trigger rn_stock_docs_20_stamp before insert or update on rn_stock_docs
  for each row execute function private.stamp_stock_doc();

-- Goods that had left and are not wanted come back. The ledger has them there still, unless somebody has counted without them meanwhile.
create trigger rn_stock_docs_30_discard before delete on rn_stock_docs
  for each row when (old.kind = 'load' and old.status = 'draft') execute function private.bring_back();

-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create trigger rn_stock_docs_11_login after insert or update on rn_stock_docs
  for each row execute function private.own_login('created_by', 'pulled_by', 'verified_by', 'discard_requested_by');
create trigger rn_stock_docs_30_decline after update on rn_stock_docs
  for each row when (old.status = 'draft' and new.status = 'void') execute function private.bring_back();

-- A load puts its goods on the van, and the special orders among them.
create trigger rn_stock_docs_30_load after update on rn_stock_docs
  for each row when (new.kind = 'load' and new.status = 'posted' and old.status = 'draft') execute function private.post_load();
create trigger rn_stock_docs_30_specials after insert on rn_stock_docs
  for each row when (new.kind = 'load' and new.status = 'draft') execute function private.load_what_waits();

-- Special orders change vans with their goods, where that takes them to the one that serves their store.
create trigger rn_stock_docs_31_specials after update on rn_stock_docs
  for each row when (new.kind = 'transfer' and new.status = 'posted' and old.status = 'draft') execute function private.hand_special_orders_on();
