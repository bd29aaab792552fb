-- What the vans and the warehouse hold. On hand is never stored: it is the sum of signed movements, and each hangs on its paper.
set local check_function_bodies = off;

-- One van per territory, and the distributor's warehouse.
create table rn_stock_locations (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid unique references territories on delete cascade,
  kind text not null check (kind in ('territory', 'warehouse')),
  name text not null,
  active boolean not null default true,
  check ((kind = 'territory') = (territory_id is not null))
);
create index on rn_stock_locations (distributor_id);
create unique index rn_stock_locations_one_warehouse on rn_stock_locations (distributor_id) where kind = 'warehouse' and active;

alter table rn_stock_locations enable row level security;
create policy reads on rn_stock_locations for select using (
  distributor_id = (select private.my_distributor()) and (kind = 'warehouse' or not (select private.is_store())));
create policy adds on rn_stock_locations for insert with check (private.check(
  distributor_id = (select private.administered()) and coalesce(territory_id = any ((select private.worked_territories())::uuid[]), true),
  'Only a distributor admin can set up a van or a warehouse.'));
create policy changes on rn_stock_locations for update using (
  distributor_id = (select private.administered()) and coalesce(territory_id = any ((select private.worked_territories())::uuid[]), true));

-- The locations whose stock this login answers for.
create function private.covered_locations() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return array (
    select l.id from private.me m join rn_stock_locations l on l.distributor_id = m.distributor_id
    where l.territory_id = any ((select private.worked_territories())::uuid[])
      or l.kind = 'warehouse' and (m.is_admin or m.role = 'warehouse_manager'));
end $$;

-- Those whose stock it may look at: the warehouse's is everybody's who works out of it.
create function private.seen_locations() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.covered_locations() || array (
    select l.id from private.me m join rn_stock_locations l on l.distributor_id = m.distributor_id
    where l.kind = 'warehouse' and (m.works or (select rn_can('build_stock_order'))));
end $$;

-- The paper that movements hang on, or that asks for stock not moved yet.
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
  check (status <> 'void' or kind = 'transfer')
);
create index on rn_stock_docs (location_id, kind, status);
create index on rn_stock_docs (counterparty_location_id);
create index on rn_stock_docs (distributor_id, kind, status);

-- Whoever reads a document may try to change it: the guard below knows what each may do, and answers with a sentence.
alter table rn_stock_docs enable row level security;
create policy seen on rn_stock_docs
  using (distributor_id = (select private.my_distributor()) and (
    location_id = any ((select private.seen_locations())::uuid[])
    or kind = 'transfer' and counterparty_location_id = any ((select private.seen_locations())::uuid[])
    or kind = 'load' and (select private.may('pull_bulk') or private.may('verify'))
    or kind = 'equipment' and created_by = (select auth.uid())))
  with check (distributor_id = (select private.my_distributor()));

-- One van sends and signs, the other receives and signs, and then it is posted; until it is signed for either may decline.
create function private.guard_transfer(was rn_stock_docs, becomes rn_stock_docs) returns void
language plpgsql set search_path = public, pg_temp as $$
declare
  covered uuid[] := private.covered_locations();
begin
  perform private.check(was.status <> 'void', 'This transfer was declined.');
  perform private.check(becomes.status <> 'void' or becomes.received_at is null, 'This transfer has been signed for, so it cannot be declined.');
  perform private.check(was.status = 'draft' and (becomes.doc_date, becomes.notes) is not distinct from (was.doc_date, was.notes),
    'This transfer can no longer be changed.');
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
  end if;
end $$;

-- The van asks, the warehouse pulls, a second person verifies, the van receives.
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
    (becomes.doc_date, becomes.sent_at, becomes.received_at) is not distinct from (was.doc_date, was.sent_at, was.received_at)
    and ((becomes.status, becomes.notes, becomes.discard_requested_by) is not distinct from (was.status, was.notes, was.discard_requested_by)
      or was.location_id = any (private.covered_locations())),
    'This load can no longer be changed.');
end $$;

create function private.has_moved(doc uuid) returns boolean
language sql stable security definer set search_path = public, pg_temp as $$
  select exists (select from rn_stock_moves where stock_doc_id = doc) $$;

create function private.guard_stock_doc() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  kind text := coalesce(old.kind, new.kind);
  no_more text := format('This %s can no longer be changed.', kind);
  covers boolean := coalesce(old.location_id, new.location_id) = any (private.covered_locations());
  van boolean;
  other text;
begin
  perform private.check(kind <> 'order', 'A stock order is placed and received as a whole.');

  if tg_op = 'INSERT' then
    select l.kind = 'territory' into van from rn_stock_locations l where l.id = new.location_id and l.distributor_id = new.distributor_id;
    select l.kind into other from rn_stock_locations l where l.id = new.counterparty_location_id and l.distributor_id = new.distributor_id;
    perform private.check(
      case kind
        when 'transfer' then covers and van and other = 'territory' and new.counterparty_location_id <> new.location_id
        when 'load' then covers and van and (new.counterparty_location_id is null or other = 'warehouse')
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
    return case when case kind
      when 'load' then covers
      when 'transfer' then covers and old.sent_at is null
      else old.created_by = auth.uid() and not private.has_moved(old.id) end then old end;
  end if;

  perform private.check(
    (new.kind, new.distributor_id, new.location_id, new.counterparty_location_id, new.created_by, new.created_at)
    is not distinct from (old.kind, old.distributor_id, old.location_id, old.counterparty_location_id, old.created_by, old.created_at)
    and kind in ('transfer', 'load'), no_more);
  if kind = 'load' then perform private.guard_load(old, new); else perform private.guard_transfer(old, new); end if;
  return new;
end $$;
create trigger rn_stock_docs_10_guard before insert or update or delete on rn_stock_docs
  for each row when (private.from_page()) execute function private.guard_stock_doc();
create trigger rn_stock_docs_11_login after insert or update on rn_stock_docs
  for each row execute function private.own_login('created_by', 'pulled_by', 'verified_by', 'discard_requested_by');

-- Who signed, and the clock beside each signature. What the seed brings stands.
create function private.stamp_stock_doc() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.doc_date := coalesce(new.doc_date, private.today(new.distributor_id));
  if auth.uid() is not null then
    new.sent_by := case when new.sent_at is not distinct from old.sent_at then old.sent_by else auth.uid() end;
    new.received_by := case when new.received_at is not distinct from old.received_at then old.received_by else auth.uid() end;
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
  if old.verified_by is null and new.verified_by is not null and new.status = 'draft' and tg_op = 'UPDATE'
    and (select load_posts_on_verify from rn_distributor_settings where distributor_id = new.distributor_id) is not false then
    new.status := 'posted';
    new.posted_at := now();
  end if;
  new.posted_at := case when new.status = 'posted' then coalesce(new.posted_at, now()) end;
  return new;
end $$;
create trigger rn_stock_docs_20_stamp before insert or update on rn_stock_docs
  for each row execute function private.stamp_stock_doc();

-- The parts of a transfer, a load or an order.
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

alter table rn_stock_doc_lines enable row level security;
create policy seen on rn_stock_doc_lines
  using (distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) or exists (select from rn_stock_docs d where d.id = stock_doc_id)))
  with check (distributor_id = (select private.my_distributor()));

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
  -- An upsert's row that is on file already is judged as the update it becomes.
  if tg_op = 'INSERT' and exists (select from rn_stock_doc_lines where id = new.id) then return new; end if;
  -- Waits for whoever signs the paper at this moment, and for the last line before a signature.
  select * into doc from rn_stock_docs where id = line.stock_doc_id for share;
  perform private.check(found, 'This stock location is outside your reach.');
  no_more := format('This %s can no longer be changed.', doc.kind);
  covers := doc.location_id = any (private.covered_locations());

  perform private.check(doc.kind <> 'order', 'A stock order is placed and received as a whole.');
  perform private.check(doc.kind <> 'load' or doc.status = 'draft', 'This load has already been received.');
  perform private.check(doc.status <> 'void', 'This transfer was declined.');
  unsigned := doc.status = 'draft' and doc.sent_at is null;
  if tg_op = 'DELETE' then return case when unsigned and covers then old end; end if;
  perform private.check(
    unsigned and (new.stock_doc_id = old.stock_doc_id) is not false and new.special_order_id is not distinct from old.special_order_id, no_more);
  if doc.kind = 'transfer' then
    perform private.check(covers, 'Only the van that sends can sign this.');
    return new;
  end if;

  -- Once a load is verified, its van still counts in what it gets, and notes what turned up unasked.
  perform private.check(doc.verified_by is null or covers and (tg_op = 'UPDATE' or new.qty_requested = 0),
    'This load is verified, so nothing can be added to it.');
  if covers then return new; end if;
  -- The warehouse says what it pulled and adds what the rep rang about; what was asked for stays the van's.
  if tg_op = 'INSERT' then
    perform private.check(new.added_at is not null and private.may('pull_bulk'), no_more);
  else
    perform private.check(to_jsonb(new) - pulled = to_jsonb(old) - pulled and (private.may('pull_bulk')
      or private.may('verify') and (new.pulled_at, new.pulled_by) is not distinct from (old.pulled_at, old.pulled_by)), no_more);
  end if;
  return new;
end $$;
create trigger rn_stock_doc_lines_10_guard before insert or update or delete on rn_stock_doc_lines
  for each row when (private.from_page()) execute function private.guard_stock_doc_line();
create trigger rn_stock_doc_lines_11_login after insert or update on rn_stock_doc_lines
  for each row execute function private.own_login('pulled_by');

-- A special order whose line is gone rides on no ticket any more.
create function private.unload_special_order() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_special_orders set loaded_at = null where id = old.special_order_id;
  return null;
end $$;
create trigger rn_stock_doc_lines_30_unload after delete on rn_stock_doc_lines
  for each row when (old.special_order_id is not null) execute function private.unload_special_order();

-- One signed movement of one part at one location: above 0 it arrives, below 0 it leaves.
create table rn_stock_moves (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  location_id uuid not null references rn_stock_locations on delete restrict,
  product_id uuid references rn_products on delete set null,
  part_no text not null,
  qty numeric(12,3) not null,
  reason text not null check (reason in ('count', 'purchase', 'transfer', 'load', 'sale', 'return', 'placement')),
  stock_doc_id uuid references rn_stock_docs on delete restrict,
  invoice_id uuid,
  equipment_id uuid,
  counted numeric(12,3),
  expected numeric(12,3),
  note text,
  created_by uuid,
  occurred_at timestamptz not null default now(),
  created_at timestamptz not null default now()
);
create index on rn_stock_moves (location_id, part_no);
create index on rn_stock_moves (stock_doc_id);
create index on rn_stock_moves (invoice_id);
create index on rn_stock_moves (equipment_id);
create index on rn_stock_moves (location_id, reason, occurred_at);
create unique index rn_stock_moves_transfer_once on rn_stock_moves (stock_doc_id, location_id, part_no) where reason = 'transfer';

-- The machines at the stores this login works, by the rules of their own table, which comes later.
create function private.my_machines() returns setof uuid language sql stable set search_path = public, pg_temp as $$
  select id from rn_account_equipment $$;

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
  or equipment_id is not null and exists (
    select from rn_stock_docs d
    where d.id = stock_doc_id and d.kind = 'equipment' and d.created_by = (select auth.uid()) and d.created_at > now() - interval '1 day')));

create function private.stamp_stock_move() returns trigger language plpgsql as $$
begin
  new.occurred_at := now();
  new.created_at := now();
  return new;
end $$;
create trigger rn_stock_moves_20_stamp before insert on rn_stock_moves
  for each row when (auth.uid() is not null) execute function private.stamp_stock_move();

-- Looks at all movements of a statement together, after they are written: of two devices that receive one load at once, the second waits
-- here for the ticket and then finds the first one's movements.
create function private.guard_stock_moves() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  covered uuid[] := private.covered_locations();
begin
  perform from rn_stock_docs where id in (select stock_doc_id from written) order by id for no key update;

  perform private.check(not exists (
    select from written w join rn_stock_docs d on d.id = w.stock_doc_id
    where w.reason = 'load' and d.kind = 'load' and (d.status <> 'draft' or exists (
      select from rn_stock_moves m where m.stock_doc_id = d.id and m.id not in (select id from written)))),
    'This load has already been received.');

  perform private.check(not exists (
    select from written w join rn_stock_docs d on d.id = w.stock_doc_id
    where w.reason = 'transfer' and d.kind = 'transfer' and d.received_at is null),
    'Both ends sign before stock moves.');

  perform private.check(not exists (
    select from written w
    left join rn_stock_docs d on d.id = w.stock_doc_id and d.distributor_id = w.distributor_id
    left join rn_stock_locations l on l.id = w.location_id
    where w.invoice_id is not null
      or (w.equipment_id is not null) <> (d.kind = 'equipment')
      or case d.kind
        when 'count' then w.reason = 'count' and w.location_id = d.location_id and w.location_id = any (covered)
        when 'receipt' then w.reason = 'purchase' and w.qty > 0 and w.location_id = d.location_id and w.location_id = any (covered)
        when 'load' then w.reason = 'load' and w.qty > 0 and w.location_id = d.location_id and w.location_id = any (covered)
        when 'transfer' then w.reason = 'transfer' and d.status = 'draft' and d.counterparty_location_id = any (covered) and exists (
          select from rn_stock_doc_lines r
          where r.stock_doc_id = d.id and r.part_no = w.part_no
            and w.qty = case w.location_id when d.location_id then -r.qty_requested when d.counterparty_location_id then r.qty_requested end)
        when 'equipment' then w.location_id = d.location_id and (w.reason, w.qty) in (('placement', -1), ('return', 1)) and exists (
          select from rn_account_equipment e
          where e.id = w.equipment_id and (
            l.kind = 'warehouse' or l.id = any (covered)
            -- A van that served the store, or the one that the machine left from.
            or l.territory_id in (select territory_id from rn_account_equipment where account_id = e.account_id)
            or exists (select from rn_stock_moves m where m.equipment_id = e.id and m.location_id = l.id and m.created_at < w.created_at)))
        else false end is not true),
    'This movement does not fit its document.');
  return null;
end $$;
create trigger rn_stock_moves_30_guard after insert on rn_stock_moves referencing new table as written
  for each statement when (private.from_page()) execute function private.guard_stock_moves();
create trigger rn_stock_moves_31_login after insert on rn_stock_moves for each row execute function private.own_login('created_by');

-- A part that never moved has no row: never counted is not zero. The view runs as its owner and tests the location, once, instead of each
-- of its movements.
create view rn_stock_on_hand with (security_barrier = true) as
select location_id, part_no, sum(qty) as on_hand, max(occurred_at) as last_moved
from rn_stock_moves
where location_id = any ((select private.seen_locations())::uuid[])
group by location_id, part_no;

-- What a fully stocked van carries; 0 = none of it, no row = no level.
create table rn_van_par (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  location_id uuid not null references rn_stock_locations on delete cascade,
  part_no text not null,
  par numeric(12,3) not null check (par >= 0),
  updated_by uuid,
  updated_at timestamptz,
  unique (location_id, part_no)
);

alter table rn_van_par enable row level security;
create policy reads on rn_van_par for select using (location_id = any ((select private.seen_locations())::uuid[]));
create policy writes on rn_van_par
  using (location_id = any ((select private.covered_locations())::uuid[]))
  with check (private.check(
    location_id = any ((select private.covered_locations())::uuid[]) and distributor_id = (select private.my_distributor()),
    'This stock location is outside your reach.'));
create trigger rn_van_par_10_login after insert or update on rn_van_par for each row execute function private.own_login('updated_by');

-- An arrived special order that came along is to be delivered: its store gets a call that holds the part, and no paper yet. Where a call is
-- open already, its sheet fills in arrivals by itself.
create function private.open_calls(load rn_stock_docs) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  today date := private.today(load.distributor_id);
  store record;
  call uuid;
begin
  for store in
    select a.id, a.territory_id, array_agg(l.id) as lines,
           (select coalesce(max(sort), 0) from rn_account_products where account_id = a.id) as shelf_end
    from rn_stock_doc_lines l
    join rn_special_orders o on o.id = l.special_order_id and o.distributor_id = load.distributor_id
    join accounts a on a.id = o.account_id
    where l.stock_doc_id = load.id and l.qty_received > 0
      and o.status = 'fulfilled' and o.refused_at is null and o.invoiced_at is null
      and not exists (select from rn_special_order_turndowns t where t.special_order_id = o.id and t.status = 'requested')
      and not exists (select from rn_visits v where v.account_id = a.id and v.status = 'open')
    group by a.id
  loop
    insert into rn_visits (distributor_id, account_id, territory_id, visit_date, week_ending, source, status)
    values (load.distributor_id, store.id, store.territory_id, today, private.pay_week(today, load.distributor_id), 'app', 'open')
    returning id into call;
    insert into rn_visit_lines (distributor_id, visit_id, part_no, product_id, par_at_visit, ordered, sort)
    select load.distributor_id, call, coalesce(shelf.part_no, p.part_no, l.part_no), (array_agg(p.id))[1], max(shelf.par), sum(l.qty_received),
           coalesce(max(shelf.sort), store.shelf_end + 1)
    from rn_stock_doc_lines l
    left join rn_products p on p.id = l.product_id
    left join lateral (
      select part_no, par, sort from rn_account_products s
      where s.account_id = store.id and (s.product_id = l.product_id or s.part_no = l.part_no)
      order by s.active desc, s.sort limit 1
    ) shelf on true
    where l.id = any (store.lines)
    group by 3;
  end loop;
end $$;

create function private.post_load() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- A rep's receipt has written its own movements by now; a verify has not.
  if not private.has_moved(new.id) then
    insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
    select distributor_id, new.location_id, product_id, part_no, qty_received, 'load', new.id, auth.uid()
    from rn_stock_doc_lines where stock_doc_id = new.id and qty_received > 0 order by sort;
  end if;
  -- What the van takes on, the warehouse gives.
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
  select distributor_id, new.counterparty_location_id, product_id, part_no, -qty, 'load', new.id, created_by
  from rn_stock_moves where stock_doc_id = new.id and new.counterparty_location_id is not null;
  perform private.open_calls(new);
  return null;
end $$;
create trigger rn_stock_docs_30_load after update on rn_stock_docs
  for each row when (new.kind = 'load' and new.status = 'posted' and old.status = 'draft') execute function private.post_load();
