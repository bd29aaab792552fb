-- Where stock lies, and the documents that move it: counts, receipts, transfers and loads.
set local check_function_bodies = off;

-- The places where stock lies: one van per territory, and the distributor's warehouse.
create table rn_stock_locations (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid unique references territories on delete cascade,
  kind text not null check (kind in ('territory', 'warehouse')),
  name text not null,
  active boolean not null default true,
  check ((kind = 'territory') = (territory_id is not null))
);
create unique index rn_stock_locations_one_warehouse on rn_stock_locations (distributor_id) where kind = 'warehouse' and active;

alter table rn_stock_locations enable row level security;
create policy reads on rn_stock_locations for select using (
  distributor_id = (select private.my_distributor()) and (kind = 'warehouse' or not (select private.is_store())));
create policy adds on rn_stock_locations for insert with check (private.check(
  distributor_id = (select private.administered()) and (territory_id is null or territory_id = any ((select private.worked_territories())::uuid[])),
  'Only a distributor admin can set up a van or a warehouse.'));
create policy changes on rn_stock_locations for update using (
  distributor_id = (select private.administered()) and (territory_id is null or territory_id = any ((select private.worked_territories())::uuid[])));

-- Renames a van together with its territory, because another territory may get the old name.
create function private.rename_van() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_stock_locations set name = new.name where territory_id = new.id;
  return null;
end $$;
create trigger territories_30_van after update of name on territories for each row execute function private.rename_van();

-- The places whose stock this login may change: the vans of its territories and, for admins and warehouse managers, the warehouse.
create function private.covered_locations() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return array (
    select l.id from private.me m join rn_stock_locations l on l.distributor_id = m.distributor_id
    where l.territory_id = any ((select private.worked_territories())::uuid[])
      or l.kind = 'warehouse' and (m.is_admin or m.role = 'warehouse_manager'));
end $$;

-- The places whose stock this login may look at: those of `private.covered_locations` and, for everybody who works stores or may build stock orders,
-- the warehouse.
create function private.seen_locations() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.covered_locations() || array (
    select l.id from private.me m join rn_stock_locations l on l.distributor_id = m.distributor_id
    where l.kind = 'warehouse' and (m.works or (select rn_can('build_stock_order'))));
end $$;

-- The parts on the shelves that a place serves, for its count sheet. The warehouse serves all stores. Only part numbers and names are answered,
-- because the person who counts may not be allowed to see the rest of a shelf.
create function rn_shelf_parts(p_location uuid) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(p_location = any (private.covered_locations()), 'This stock location is outside your reach.');
  return (
    select coalesce(jsonb_agg(s), '[]') from (
      select p.part_no, min(nullif(btrim(p.service_label), '')) as service_label
      from rn_stock_locations l
      join accounts a on a.distributor_id = l.distributor_id and (l.kind = 'warehouse' or a.territory_id = l.territory_id)
      join rn_account_products p on p.account_id = a.id and p.active
      where l.id = p_location group by p.part_no) s);
end $$;

-- Documents about stock: counts, receipts from suppliers, transfers between vans, loads, stock orders, and machines that were placed or came back
-- (`equipment`). What they have moved is in `rn_stock_moves`. The goods of a draft still count as stock of the place that gives them, even if
-- they are on their way.
create table rn_stock_docs (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  location_id uuid not null references rn_stock_locations on delete restrict,
  counterparty_location_id uuid references rn_stock_locations on delete restrict,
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
  check (status <> 'void' or kind = 'transfer')
);
create index on rn_stock_docs (location_id, kind, status);
create index on rn_stock_docs (counterparty_location_id);
create index on rn_stock_docs (distributor_id, kind, status);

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

-- Refuses steps of a transfer that are out of turn. The sending van signs first, then the receiving one, and then the transfer is posted. Until the
-- receiving van has signed, either may decline.
create function private.guard_transfer(was rn_stock_docs, becomes rn_stock_docs) returns void
language plpgsql set search_path = public, pg_temp as $$
declare
  covered uuid[] := private.covered_locations();
begin
  perform private.check(was.status <> 'void', 'This transfer was declined.');
  perform private.check(becomes.status <> 'void' or becomes.received_at is null, 'This transfer has been signed for, so it cannot be declined.');
  perform private.check(was.status = 'draft', 'This transfer can no longer be changed.');
  if becomes.sent_at is distinct from was.sent_at then
    perform private.check(was.sent_at is null, 'This has been signed already.');
    perform private.check(was.location_id = any (covered), 'Only the van that sends can sign this.');
  end if;
  if becomes.received_at is distinct from was.received_at then
    perform private.check(was.received_at is null, 'This has been signed already.');
    perform private.check(was.counterparty_location_id = any (covered), 'Only the van it goes to can sign for it.');
    perform private.check(was.sent_at is not null, 'The sender has not signed this transfer yet.');
  end if;
  if becomes.status = 'posted' then
    perform private.check(becomes.received_at is not null, 'Both ends sign before a transfer is complete.');
    perform private.check(was.counterparty_location_id = any (covered), 'Only the van it goes to can sign for it.');
    perform private.check(not exists (
      select from rn_stock_doc_lines l
      where l.stock_doc_id = was.id and l.qty_requested > 0
        and not exists (
          select from rn_stock_moves m where m.stock_doc_id = was.id and (m.part_no = l.part_no or m.product_id = l.product_id))),
      'A transfer moves the same goods at both vans.');
  end if;
end $$;

-- Whether a load still waits for the warehouse to pull it. If the distributor hasn't set who pulls, reps pull their own loads as long as there is no
-- warehouse.
create function private.awaits_pull(load rn_stock_docs) returns boolean language sql stable as $$
  select load.pulled_by is null and load.counterparty_location_id is not null and not coalesce(
    (select reps_pull_own_loads from rn_distributor_settings where distributor_id = load.distributor_id),
    not exists (select from rn_stock_locations where distributor_id = load.distributor_id and kind = 'warehouse' and active)) $$;

-- Refuses steps of a load that are out of turn. The van asks for goods, the warehouse pulls them, a second person verifies, and the van receives
-- them.
create function private.guard_load(was rn_stock_docs, becomes rn_stock_docs) returns void
language plpgsql set search_path = public, pg_temp as $$
begin
  perform private.check(was.status = 'draft', 'This load has already been received.');
  if becomes.pulled_by is distinct from was.pulled_by then
    perform private.check(private.may('pull_bulk'), 'Your role cannot pull a load.');
    perform private.check(was.pulled_by is null, 'This has been signed already.');
  end if;
  if becomes.verified_by is distinct from was.verified_by then
    perform private.check(private.may('verify'), 'Your role cannot verify a pull.');
    perform private.check(was.verified_by is null or becomes.verified_by is null, 'This has been signed already.');
    perform private.check(was.pulled_by is not null, 'It has to be pulled before anyone can verify it.');
    perform private.check(was.pulled_by <> auth.uid() or becomes.verified_by is null, 'You pulled this load, so somebody else verifies it.');
  end if;
  if becomes.discard_requested_by is distinct from was.discard_requested_by then
    perform private.check(was.discard_requested_by is null or becomes.discard_requested_by is null, 'This has been signed already.');
  end if;
  perform private.check(
    (becomes.status, becomes.notes, becomes.discard_requested_by) is not distinct from (was.status, was.notes, was.discard_requested_by)
    or was.location_id = any (private.covered_locations()),
    'This load can no longer be changed.');
  perform private.check(becomes.status = 'draft' or not private.awaits_pull(becomes), 'The warehouse pulls this load first.');
end $$;

create function private.has_moved(doc uuid) returns boolean
language sql stable security definer set search_path = public, pg_temp as $$
  select exists (select from rn_stock_moves where stock_doc_id = doc) $$;

-- Guards what pages write to stock documents.
--   - Counts, receipts and documents about machines are posted as they are written, and never change.
--   - Loads and transfers begin as drafts, and then go from step to step (`private.guard_load`, `private.guard_transfer`). Nothing else on them can
--     change, except for a load's notes.
--   - Stock orders are refused, because they have functions of their own.
--   - A document can be deleted as long as it has moved no stock, and a transfer only until it is sent. Once a load is pulled, only the warehouse can
--     discard it, and only if the van has asked for that.
create function private.guard_stock_doc() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  -- Columns that a page may send along: `private.stamp_stock_doc` sets or corrects them. `seen` is only compared.
  stamped constant text[] := '{posted_at,sent_by,received_by,pulled_at,verified_at,discard_requested_at,discard_requested_by_name,seen}';
  kind text := coalesce(old.kind, new.kind);
  no_more text := format('This %s can no longer be changed.', kind);
  covers boolean := coalesce(old.location_id, new.location_id) = any (private.covered_locations());
  van boolean;
  other text;
  changeable text[];
begin
  perform private.check(kind <> 'order', 'A stock order is placed and received as a whole.');

  if tg_op = 'INSERT' then
    -- The goods of a load come from the warehouse.
    if kind = 'load' then
      new.counterparty_location_id := (
        select id from rn_stock_locations l where l.distributor_id = new.distributor_id and l.kind = 'warehouse' and l.active);
    end if;
    select l.kind = 'territory' into van from rn_stock_locations l where l.id = new.location_id and l.distributor_id = new.distributor_id;
    select l.kind into other from rn_stock_locations l where l.id = new.counterparty_location_id and l.distributor_id = new.distributor_id;
    perform private.check(
      case kind
        when 'transfer' then covers and van and other = 'territory' and new.counterparty_location_id <> new.location_id
        when 'load' then covers and van
        when 'equipment' then van is not null and private.works()
        else covers end,
      'This stock location is outside your reach.');
    perform private.check(
      new.status = case when kind in ('transfer', 'load') then 'draft' else 'posted' end
      and num_nonnulls(new.sent_at, new.received_at, new.pulled_by, new.verified_by, new.discard_requested_by) = 0, no_more);
    new.created_by := coalesce(new.created_by, auth.uid());
    new.created_at := now();
    return new;
  end if;

  if tg_op = 'DELETE' then
    perform private.check(old.status <> 'void', 'This transfer was declined.');
    if kind = 'load' then
      perform private.check(old.status = 'draft' and not private.has_moved(old.id), 'This load has already been received.');
      if old.discard_requested_by is not null and private.may('pull_bulk') then return old; end if;
      perform private.check(old.pulled_by is null or not covers, 'This load has been pulled, so only the warehouse can discard it.');
    end if;
    -- If this answers null, nothing is deleted. That is no error, because pages notice that no row comes back.
    return case when case kind
      when 'load' then covers
      when 'transfer' then covers and old.sent_at is null
      else old.created_by = auth.uid() and not private.has_moved(old.id) end then old end;
  end if;

  changeable := stamped || case kind
    when 'transfer' then '{status,sent_at,received_at}'
    when 'load' then '{status,notes,pulled_by,verified_by,discard_requested_by}' end::text[];
  perform private.check(kind in ('transfer', 'load') and to_jsonb(new) - changeable = to_jsonb(old) - changeable, no_more);
  if kind = 'transfer' then
    perform private.guard_transfer(old, new);
    return new;
  end if;
  perform private.guard_load(old, new);
  -- If the load has other lines by now than the person who signs has seen, nothing is written. The page gets no row back, and reads the load anew.
  return case when new.seen is null or not exists (select from private.unseen_lines(new.id, new.seen))
    and jsonb_array_length(new.seen) = (select count(*) from rn_stock_doc_lines where stock_doc_id = new.id) then new end;
end $$;
create trigger rn_stock_docs_10_guard before insert or update or delete on rn_stock_docs
  for each row when (private.from_page()) execute function private.guard_stock_doc();
create trigger rn_stock_docs_11_login after insert or update on rn_stock_docs
  for each row execute function private.own_login('created_by', 'pulled_by', 'verified_by', 'discard_requested_by');

-- Writes down who has signed a stock document, and when, by the database's clock. Documents that are written without a login, such as the
-- demonstration's, keep the signatures that they bring.
-- A load is on the van as soon as it's verified, unless the distributor wants the rep to receive it.
create function private.stamp_stock_doc() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.doc_date := coalesce(new.doc_date, private.today(new.distributor_id));
  if auth.uid() is not null then
    new.sent_by := case when new.sent_at is not distinct from old.sent_at then old.sent_by else auth.uid() end;
    new.received_by := case when new.received_at is not distinct from old.received_at then old.received_by else auth.uid() end;
    -- These times are compared with those of counts, and a device's clock may be hours behind.
    if new.sent_at is distinct from old.sent_at then new.sent_at := clock_timestamp(); end if;
    if new.received_at is distinct from old.received_at then new.received_at := clock_timestamp(); end if;
    new.pulled_at := case when new.pulled_by is not distinct from old.pulled_by then old.pulled_at else now() end;
    new.verified_at := case
      when new.verified_by is not distinct from old.verified_by then old.verified_at when new.verified_by is not null then now() end;
    if new.discard_requested_by is not distinct from old.discard_requested_by then
      new.discard_requested_at := old.discard_requested_at;
      new.discard_requested_by_name := old.discard_requested_by_name;
    else
      new.discard_requested_at := case when new.discard_requested_by is not null then now() end;
      new.discard_requested_by_name := rn_person_name(new.discard_requested_by);
    end if;
  end if;
  if tg_op = 'UPDATE' and new.kind = 'load' and new.status = 'draft' and old.verified_by is null and new.verified_by is not null
    and (select load_posts_on_verify from rn_distributor_settings where distributor_id = new.distributor_id) is not false then
    new.status := 'posted';
    new.posted_at := now();
  end if;
  -- The time of the last load tells which sales came after it. If a device's clock runs ahead, a time in the future would hide all of them.
  new.posted_at := case when new.status = 'posted' then least(new.posted_at, now()) end;
  -- `seen` was only sent to be compared (`private.guard_stock_doc`), and isn't stored.
  new.seen := null;
  return new;
end $$;
create trigger rn_stock_docs_20_stamp before insert or update on rn_stock_docs
  for each row execute function private.stamp_stock_doc();

-- The parts of a transfer, a load or a stock order.
create table rn_stock_doc_lines (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  stock_doc_id uuid not null references rn_stock_docs on delete cascade,
  product_id uuid references rn_products on delete set null,
  part_no text not null,
  qty_requested numeric(12,3) not null default 0,
  qty_received numeric(12,3),
  sort integer not null default 0,
  note text,
  added_at timestamptz,
  pulled_at timestamptz,
  pulled_by uuid,
  special_order_id uuid,
  created_at timestamptz not null default now()
);
create index on rn_stock_doc_lines (stock_doc_id, sort);
create index on rn_stock_doc_lines (special_order_id);

-- The lines of a load that are missing in `seen`, or have other quantities there. `seen`: the lines as somebody has them on the screen.
create function private.unseen_lines(load uuid, seen jsonb) returns setof rn_stock_doc_lines language sql stable as $$
  select l.* from rn_stock_doc_lines l
  where stock_doc_id = load and not exists (
    select from jsonb_to_recordset(seen) s (id uuid, qty_requested numeric(12,3), qty_received numeric(12,3))
    where s.id = l.id and s.qty_requested = l.qty_requested and s.qty_received is not distinct from l.qty_received) $$;

alter table rn_stock_doc_lines enable row level security;
create policy seen on rn_stock_doc_lines
  using (distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) or exists (select from rn_stock_docs d where d.id = stock_doc_id)))
  with check (distributor_id = (select private.my_distributor()));

-- Guards what pages write to the lines of loads and transfers. Only the sending van writes those of a transfer, until it has signed. On a load, the
-- van writes what it asks for and what it has received, and the warehouse what it has pulled. Once the load is received, its lines stay as they are.
create function private.guard_stock_doc_line() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  line rn_stock_doc_lines := coalesce(new, old);
  pulled constant text[] := '{qty_received,pulled_at,pulled_by}';
  doc rn_stock_docs;
  covers boolean;
  unsigned boolean;
  no_more text;
begin
  -- An upsert of a line that is on file comes here twice: first as an insert, which is let through, and then as an update.
  if tg_op = 'INSERT' and exists (select from rn_stock_doc_lines where id = new.id) then return new; end if;
  -- Waits while somebody signs the document, and lets nobody sign it until this line is saved.
  select * into doc from rn_stock_docs where id = line.stock_doc_id for share;
  perform private.check(found, 'This stock location is outside your reach.');
  no_more := format('This %s can no longer be changed.', doc.kind);
  covers := doc.location_id = any (private.covered_locations());

  perform private.check(doc.kind <> 'order', 'A stock order is placed and received as a whole.');
  -- A load whose stock has moved was received, even if it's still a draft: a device may write the movements first, and the load's status afterwards.
  perform private.check(doc.kind <> 'load' or doc.status = 'draft' and not private.has_moved(doc.id), 'This load has already been received.');
  perform private.check(doc.status <> 'void', 'This transfer was declined.');
  unsigned := doc.status = 'draft' and doc.sent_at is null;
  -- If this answers null, nothing is deleted. That is no error, because pages count the rows that come back.
  if tg_op = 'DELETE' then return case when unsigned and covers then old end; end if;
  perform private.check(
    unsigned and (new.stock_doc_id = old.stock_doc_id) is not false and new.special_order_id is not distinct from old.special_order_id, no_more);
  if doc.kind = 'transfer' then
    perform private.check(covers, 'Only the van that sends can sign this.');
    return new;
  end if;

  -- On a verified load, the van can still enter what it has received, and add parts that came without being asked for.
  perform private.check(doc.verified_by is null or covers and (tg_op = 'UPDATE' or new.qty_requested = 0),
    'This load is verified, so nothing can be added to it.');
  perform private.check((new.pulled_at, new.pulled_by) is not distinct from (old.pulled_at, old.pulled_by) or private.may('pull_bulk'), no_more);
  if new.pulled_at is not null and new.pulled_at is distinct from old.pulled_at then new.pulled_at := now(); end if;
  if covers then return new; end if;
  -- The warehouse can enter what it has pulled, and add parts that the rep has phoned about. It can't change what the van has asked for.
  if tg_op = 'INSERT' then
    perform private.check(new.added_at is not null and private.may('pull_bulk'), no_more);
  else
    perform private.check(to_jsonb(new) - pulled = to_jsonb(old) - pulled and (private.may('pull_bulk') or private.may('verify')), no_more);
  end if;
  return new;
end $$;
create trigger rn_stock_doc_lines_10_guard before insert or update or delete on rn_stock_doc_lines
  for each row when (private.from_page()) execute function private.guard_stock_doc_line();
create trigger rn_stock_doc_lines_11_login after insert or update on rn_stock_doc_lines
  for each row execute function private.own_login('pulled_by');

-- When a line with a special order is deleted from a load, the special order is on no load any more.
create function private.unload_special_order() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_special_orders set loaded_at = null where id = old.special_order_id;
  return null;
end $$;
create trigger rn_stock_doc_lines_30_unload after delete on rn_stock_doc_lines
  for each row when (old.special_order_id is not null) execute function private.unload_special_order();
