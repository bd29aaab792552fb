-- What the vans and the warehouse hold: the sum of all movements of stock, which refer to their documents.
set local check_function_bodies = off;

-- Movements of stock. Each row is one part at one place: with a `qty` above 0 the goods arrive there, below 0 they leave.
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
-- A transfer moves each of its parts once at each van. `product_id` belongs to the key because two parts that went out under different numbers may
-- have the same number by now. Goods that came back from a declined transfer have no `stock_doc_id`.
create unique index rn_stock_moves_transfer_once on rn_stock_moves (stock_doc_id, location_id, part_no, product_id) nulls not distinct
  where reason = 'transfer' and stock_doc_id is not null;

-- The machines that this login may read, by the row rules of `rn_account_equipment`. It is a function because the row rules of `rn_stock_moves`,
-- which call it, are made before that table.
create function private.my_machines() returns setof uuid language sql stable set search_path = public, pg_temp as $$
  select id from rn_account_equipment $$;

-- Whether a machine has moved after this moment. Only its last movement can be deleted: a machine leaves and comes back in turns, and without a
-- movement in between it could come back twice.
create function private.has_moved_since(machine uuid, moment timestamptz) returns boolean
language sql stable security definer set search_path = public, pg_temp as $$
  select exists (select from rn_stock_moves where equipment_id = machine and created_at > moment) $$;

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

-- Whether a movement tells how much of a part a place has: a count does, and so do goods that are put there. Sales and returns don't.
create function private.tells_stock(reason text, qty numeric) returns boolean language sql immutable parallel safe as $$
  select reason = 'count' or qty > 0 and reason <> 'return' $$;

-- How much of each part a place holds. Triggers keep this table up to date, because adding up all movements each time would take too long: a van gets
-- tens of thousands a year.
-- `name` is the same for all spellings of a part number. `last_moved` is null if counts have only found the part as it was. `known`: whether the part
-- was ever counted or put there, and not only sold or returned.
create table private.stock (
  location_id uuid not null references rn_stock_locations on delete cascade,
  part_no text not null,
  name text not null generated always as (private.part_name(null, part_no)) stored,
  qty numeric not null,
  last_moved timestamptz,
  known boolean not null,
  primary key (location_id, part_no)
);
create index on private.stock (location_id, name);

-- Keeps `private.stock` up to date with the movements. Whoever moves stock at a place locks the place first. Otherwise two people could each wait for
-- a part that the other one has locked, and a sum that is computed anew could miss a movement. Vans are locked before the warehouse, because a load
-- moves the stock of its van first.
create function private.keep_stock() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  places uuid[];
  parts text[];
begin
  if tg_op = 'INSERT' then
    perform from rn_stock_locations where id in (select location_id from written) order by kind, id for no key update;
    insert into private.stock as s (location_id, part_no, qty, last_moved, known)
    select location_id, part_no, sum(qty), max(occurred_at) filter (where qty <> 0), bool_or(private.tells_stock(reason, qty)) from written group by 1, 2
    on conflict (location_id, part_no) do update set
      qty = s.qty + excluded.qty, last_moved = greatest(s.last_moved, excluded.last_moved), known = s.known or excluded.known;
    return null;
  end if;

  if tg_op = 'DELETE' then
    select array_agg(location_id), array_agg(part_no) into places, parts from (select distinct location_id, part_no from was) m;
  else
    -- Most updates only remove the id of a deleted document or product, which changes no sum.
    select array_agg(location_id), array_agg(part_no) into places, parts
    from (
      select distinct m.location_id, m.part_no
      from was join written n using (id), lateral (values (was.location_id, was.part_no), (n.location_id, n.part_no)) m (location_id, part_no)
      where (was.location_id, was.part_no, was.qty, was.reason, was.occurred_at)
        is distinct from (n.location_id, n.part_no, n.qty, n.reason, n.occurred_at)) m;
  end if;
  if places is null then return null; end if;
  perform from rn_stock_locations where id = any (places) order by kind, id for no key update;
  delete from private.stock s using unnest(places, parts) m (location_id, part_no)
  where s.location_id = m.location_id and s.part_no = m.part_no;
  insert into private.stock (location_id, part_no, qty, last_moved, known)
  select location_id, part_no, sum(qty), max(occurred_at) filter (where qty <> 0), bool_or(private.tells_stock(reason, qty))
  from unnest(places, parts) m (location_id, part_no) join rn_stock_moves using (location_id, part_no) group by 1, 2;
  return null;
end $$;
create trigger rn_stock_moves_40_stock_insert after insert on rn_stock_moves referencing new table as written
  for each statement execute function private.keep_stock();
create trigger rn_stock_moves_40_stock_update after update on rn_stock_moves referencing old table as was new table as written
  for each statement execute function private.keep_stock();
create trigger rn_stock_moves_40_stock_delete after delete on rn_stock_moves referencing old table as was
  for each statement execute function private.keep_stock();

-- If a part number is corrected, or comes to mean another product, movements under it get the number that their own product has now. So goods stay
-- with their product.
create function private.keep_goods() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  numbered rn_products[];
begin
  if tg_op = 'INSERT' then numbered := array(select p from written p);
  else
    numbered := array(select p from written n join was w using (id), lateral (values (n), (w)) v (p)
                      where (n.part_no, n.part_short) is distinct from (w.part_no, w.part_short));
  end if;
  update rn_stock_moves m set part_no = p.part_no
  from (
    select s.location_id, s.part_no, (select id from private.product_of(s.part_no, l.distributor_id)) as meant
    from private.stock s join rn_stock_locations l on l.id = s.location_id
    where (l.distributor_id, s.name) in (
      select distributor_id, private.part_name(null, number) from unnest(numbered), lateral (values (part_no), (part_short)) v (number))
  ) s, rn_products p
  where (m.location_id, m.part_no) = (s.location_id, s.part_no) and p.id = m.product_id and p.id is distinct from s.meant and p.part_no <> m.part_no;
  return null;
end $$;
create trigger rn_products_44_goods after insert on rn_products referencing new table as written
  for each statement execute function private.keep_goods();
create trigger rn_products_45_goods after update on rn_products referencing old table as was new table as written
  for each statement execute function private.keep_goods();

-- Loads, transfers and machines keep the part number that they were written with. If it means another product by now, or none, their new movements
-- get the number that their own product has. Counts and stores' documents are left out: they have just asked the catalogue, which takes a moment for
-- each part.
create function private.name_goods() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_stock_moves m set part_no = p.part_no
  from written w join rn_products p on p.id = w.product_id
  where m.id = w.id and w.reason <> 'count' and w.invoice_id is null
    and p.part_no <> w.part_no and p.id is distinct from (select id from private.product_of(w.part_no, w.distributor_id));
  return null;
end $$;
-- Part numbers are corrected only after `rn_stock_moves_30_guard` has compared the movements with their document.
create trigger rn_stock_moves_60_name after insert on rn_stock_moves referencing new table as written
  for each statement execute function private.name_goods();

-- What a place holds, for functions that compute with a van's stock even if their caller may not look at it.
create function private.stock_at(location uuid) returns setof private.stock
language sql stable security definer set search_path = public, pg_temp as $$
  select * from private.stock where location_id = location $$;

-- How much of each part lies in the places whose stock this login may look at. A part that has never moved there has no row: it was never counted,
-- which is not the same as 0. `known` is false for a part that was only sold or returned there: how much there is of it, nobody knows.
-- The view runs with its owner's rights, so it checks itself which places the login may see.
create view rn_stock_on_hand with (security_barrier = true) as
select location_id, part_no, qty as on_hand, last_moved, known
from private.stock
where location_id = any ((select private.seen_locations())::uuid[]);
revoke insert, update, delete on rn_stock_on_hand from authenticated;

-- Locks a place for a count: waits for movements that are being written there, and holds up new ones. Each of them refers to the row that is locked.
create function private.hold_location(place uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- Somebody who signs for goods from this van takes this lock before the signature, and keeps it until the goods are off the van. So a count comes
  -- before both, or after both.
  perform private.lock_van(place);
  perform from rn_stock_locations where id = place and distributor_id = private.my_distributor() for update;
end $$;

-- When the goods on a line of a load or transfer left the place that gives them; null while they are still there. What was added to a load after the
-- pull leaves when it is pulled itself.
create function private.left_at(doc rn_stock_docs, line rn_stock_doc_lines) returns timestamptz language sql stable as $$
  select case doc.kind
    when 'transfer' then doc.sent_at
    when 'load' then coalesce(line.pulled_at, case when line.created_at <= doc.pulled_at then doc.pulled_at end) end $$;

-- When the goods of a movement changed places, which may be long before the movement is written. Null means just now. This time tells whether a stock
-- count has seen the change already (`private.settle_counts`).
create function private.happened_at(move rn_stock_moves) returns timestamptz
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  doc rn_stock_docs;
begin
  -- A void document gives its goods back now.
  if move.invoice_id is not null then
    return (
      select case when exists (select from rn_stock_locations where id = move.location_id and kind = 'warehouse') then coalesce(pulled_at, signed_at)
        else signed_at end
      from rn_invoices where id = move.invoice_id and status <> 'void');
  end if;
  select * into doc from rn_stock_docs where id = move.stock_doc_id;
  return case
    when doc.kind in ('load', 'transfer') and move.qty < 0 then (
      -- If several lines have the same part and quantity, each movement takes the time of another one.
      select private.left_at(doc, l) from rn_stock_doc_lines l
      where stock_doc_id = doc.id and (part_no = move.part_no or product_id = move.product_id) and coalesce(qty_received, qty_requested) = -move.qty
      order by 1 limit 1 offset (
        select count(*) from rn_stock_moves
        where stock_doc_id = doc.id and location_id = move.location_id and (part_no = move.part_no or product_id = move.product_id)
          and qty = move.qty))
    -- If the transfer was signed for in this transaction, its goods arrive just now. The transaction may have waited for a count of the van, which
    -- has not seen them yet.
    when doc.kind = 'transfer' then case when doc.received_at < now() then doc.received_at end
    -- If a return is undone, or a machine deleted, the new movement has the time of the one that it takes back. The notes tell whether that is so:
    -- `private.move_machines` writes them.
    when doc.kind = 'equipment' and doc.notes ~ '^(Return undone|Deleted) ' then (
      select occurred_at from rn_stock_moves
      where equipment_id = move.equipment_id and sign(qty) = -sign(move.qty) order by created_at desc, id desc limit 1)
    when doc.kind = 'equipment' then clock_timestamp() - (private.today(doc.distributor_id) - doc.doc_date) * interval '1 day' end;
end $$;

-- Trigger for movements of stock: notes when the goods changed places (`occurred_at`). Counts and other movements at a place wait for each other.
create function private.stamp_stock_move() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if new.reason = 'count' then
    perform private.hold_location(new.location_id);
  else
    -- Waits for a count that is being posted here, so that this movement comes after it.
    perform from rn_stock_locations where id = new.location_id for key share;
  end if;
  new.occurred_at := least(private.happened_at(new), clock_timestamp());
  new.created_at := now();
  if new.equipment_id is not null then
    -- `created_at` tells the order of a machine's movements. So a later one gets a later time, even if its transaction began earlier, or the clock
    -- was set back.
    new.created_at := greatest(now(), (select max(created_at) + interval '1 microsecond' from rn_stock_moves where equipment_id = new.equipment_id));
  end if;
  return new;
end $$;
create trigger rn_stock_moves_20_stamp before insert on rn_stock_moves
  for each row when (auth.uid() is not null) execute function private.stamp_stock_move();

-- The first count of a part at a place after this moment: the id of its movement.
create function private.count_after(moment timestamptz, place uuid, product uuid, written text, distributor uuid) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  part text;
  names text[];
begin
  if not exists (select from rn_stock_moves where location_id = place and reason = 'count' and occurred_at > moment) then return null; end if;
  part := private.part_of(product, written, distributor);
  names := private.names_of(part);
  return (
    select id from rn_stock_moves
    where location_id = place and reason = 'count' and occurred_at > moment and counted is not null
      and (product_id is not null or private.part_name(null, part_no) = any (names))
      and private.part_of(product_id, part_no, distributor_id) = part
    order by occurred_at, id limit 1);
end $$;

-- A count tells what lay in a place at the moment of the count. If something moved before that, but the movement is only written or deleted
-- afterwards, it changes how much the count has found missing, and not how much there is.
create function private.settle_counts() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_stock_moves c set qty = c.qty - m.qty, expected = c.expected + m.qty
  from (
    select private.count_after(occurred_at, location_id, product_id, part_no, distributor_id) as id,
           sum(case tg_op when 'INSERT' then qty else -qty end) as qty
    from moved where reason <> 'count' group by 1
  ) m
  where c.id = m.id;
  return null;
end $$;
-- Counts are corrected only after `private.keep_stock` has locked the place.
create trigger rn_stock_moves_41_settle_insert after insert on rn_stock_moves referencing new table as moved
  for each statement execute function private.settle_counts();
create trigger rn_stock_moves_41_settle_delete after delete on rn_stock_moves referencing old table as moved
  for each statement execute function private.settle_counts();

-- If a load is discarded, or a transfer declined, goods that had left already come back to the place that gave them. No movement has taken them off
-- its stock yet. So they are only put back if somebody has counted that place without them meanwhile.
create function private.bring_back() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  giver constant uuid := case old.kind when 'load' then old.counterparty_location_id else old.location_id end;
begin
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, note, created_by)
  select distributor_id, giver, product_id, part_no, coalesce(qty_received, qty_requested), old.kind, 'Back from a ' || old.kind || ' that was not wanted', auth.uid()
  from rn_stock_doc_lines l
  where stock_doc_id = old.id and coalesce(qty_received, qty_requested) > 0
    and private.count_after(private.left_at(old, l), giver, product_id, part_no, distributor_id) is not null;
  return old;
end $$;
create trigger rn_stock_docs_30_discard before delete on rn_stock_docs
  for each row when (old.kind = 'load' and old.status = 'draft') execute function private.bring_back();
create trigger rn_stock_docs_30_decline after update on rn_stock_docs
  for each row when (old.status = 'draft' and new.status = 'void') execute function private.bring_back();

-- The counted rows of a count sheet, each with the stock of its part. Rows that were not counted are left out. `sheet` has rows with `part_no`,
-- `counted` and `seen`: the stock that the sheet has shown, by each spelling of the part number, such as `{"0012": 3, "12": 1}`.
--   was   the stock that the sheet has shown, all spellings together
--   held  what the place holds now. A spelling that is new since then belongs to the row of its product
--   own   by how much the count `doc` itself has changed the stock, if it was posted before. If `held` less `own` differs from `was`, something else
--         has changed it since the sheet was shown
create function private.counted_rows(place uuid, doc uuid, sheet jsonb)
returns table (part_no text, product_id uuid, counted numeric, was numeric, held numeric, own numeric)
language sql stable set search_path = public, pg_temp as $$
  with line as materialized (
    select l.part_no, p.id as product_id, round(l.counted, 3) as counted, l.seen, private.part_name(p.part_no, l.part_no) as product
    from jsonb_to_recordset(sheet) l (part_no text, counted numeric, seen jsonb)
    left join private.product_of(l.part_no) p on true
  ), shown as materialized (
    select l.part_no, s.key as spelling, s.value::numeric as on_hand from line l, jsonb_each_text(l.seen) s
  ), held as (
    select coalesce(s.part_no, l.part_no) as part_no, sum(m.qty) as qty, sum(m.own) as own
    from (
      select part_no, on_hand as qty, coalesce(moved.qty, 0) as own
      from rn_stock_on_hand
      left join (select part_no, sum(qty) as qty from rn_stock_moves where stock_doc_id = doc and location_id = place group by part_no) moved
        using (part_no)
      where location_id = place
    ) m
    left join shown s on s.spelling = m.part_no
    left join lateral (select part_no from private.product_of(m.part_no) where s.spelling is null) p on true
    left join (select distinct on (product) product, part_no from line order by product, part_no) l
      on s.spelling is null and l.product = private.part_name(p.part_no, m.part_no)
    group by 1
  )
  select l.part_no, l.product_id, l.counted, coalesce((select sum(on_hand) from shown s where s.part_no = l.part_no), 0),
         coalesce(h.qty, 0), coalesce(h.own, 0)
  from line l left join held h using (part_no)
  where l.counted < 'Infinity' $$;

-- Refuses movements that don't fit their document. It looks at all movements of a statement together, after they are written, because a transfer has
-- to move the same goods at both vans. If two devices receive the same load at once, the second one waits here for the load's row, and then finds the
-- movements of the first.
create function private.guard_stock_moves() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  covered uuid[] := private.covered_locations();
  goods text;
begin
  perform from rn_stock_docs where id in (select stock_doc_id from written) order by id for no key update;
  perform from rn_account_equipment where id in (select equipment_id from written) order by id for no key update;

  perform private.check(not exists (
    select from written w join rn_stock_docs d on d.id = w.stock_doc_id
    where w.reason = 'load' and d.kind = 'load' and (d.status <> 'draft' or exists (
      select from rn_stock_moves m where m.stock_doc_id = d.id and m.id not in (select id from written)))),
    'This load has already been received.');
  perform private.check(not exists (
    select from written w join rn_stock_docs d on d.id = w.stock_doc_id where w.reason = 'load' and d.kind = 'load' and private.awaits_pull(d)),
    'The warehouse pulls this load first.');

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
          where r.stock_doc_id = d.id and r.part_no = w.part_no and r.qty_requested > 0
            and w.qty = case w.location_id when d.location_id then -r.qty_requested when d.counterparty_location_id then r.qty_requested end)
        when 'equipment' then w.location_id = d.location_id and (w.reason, w.qty) in (('placement', -1), ('return', 1)) and exists (
          select from rn_account_equipment e
          where e.id = w.equipment_id and e.part_no = w.part_no and (
            l.id = any (covered) or l.kind = 'warehouse' and w.qty < 0
            -- Other places from which a machine may leave, or to which it may come back: the van that served the store when the machine came, and
            -- places where it was moved before.
            or l.territory_id = e.territory_id
            or exists (select from rn_stock_moves m where m.equipment_id = e.id and m.location_id = l.id and m.created_at < w.created_at)))
        else false end is not true)
    and not exists (
      select from (
        select id, qty, lag(qty) over (partition by equipment_id order by created_at, id) as before
        from rn_stock_moves where equipment_id in (select equipment_id from written)) story
      where qty = before and id in (select id from written)),
    'This movement does not fit its document.');

  -- Only machines can be placed at a store: other goods leave the warehouse on a load. A part that is not in the catalogue may be a machine, but it
  -- can be placed from the warehouse only by a login that may change the warehouse's stock.
  select string_agg(distinct w.part_no, ', ') into goods
  from written w
  left join private.product_of(w.part_no) p on true
  where w.reason = 'placement' and (p.kind <> 'equipment' or p.id is null and w.location_id <> all (covered)
      and exists (select from rn_stock_locations where id = w.location_id and kind = 'warehouse'))
    and not exists (select from rn_stock_moves m
                    where m.equipment_id = w.equipment_id and m.location_id = w.location_id and m.created_at < w.created_at);
  perform private.check(goods is null, format('The catalogue does not call %s a machine, so it can''t be placed as one.', goods));

  perform private.check(not exists (
    select from rn_stock_moves where stock_doc_id in (select stock_doc_id from written where reason = 'transfer')
    group by stock_doc_id, part_no having sum(qty) <> 0),
    'A transfer moves the same goods at both vans.');
  return null;
end $$;
create trigger rn_stock_moves_30_guard after insert on rn_stock_moves referencing new table as written
  for each statement when (private.from_page()) execute function private.guard_stock_moves();

-- Refuses a count after which the place would not hold what was counted, because stock has moved since the count was begun.
create function private.guard_count() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  outdated text;
begin
  select string_agg(r.part_no, ', ' order by r.part_no) into outdated
  from (
    select location_id, jsonb_agg(jsonb_build_object('part_no', part_no, 'counted', counted)) as sheet
    from written where reason = 'count' and counted is not null group by location_id
  ) w, private.counted_rows(w.location_id, null, w.sheet) r
  where r.held <> r.counted;
  perform private.check(outdated is null,
    format('Stock has moved since this count was begun: %s. Empty those boxes, post the rest, and count them again.', outdated));
  return null;
end $$;
create trigger rn_stock_moves_50_count after insert on rn_stock_moves referencing new table as written
  for each statement when (private.from_page()) execute function private.guard_count();
create trigger rn_stock_moves_31_login after insert on rn_stock_moves for each row execute function private.own_login('created_by');

-- How much of each part a fully stocked van carries. 0 means none; a part without a row has no stock level.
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

create function private.post_load() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  missed record;
begin
  -- Of one that came short the rest waits in the warehouse, for the van's next ticket.
  perform private.split_special_order(special_order_id, qty_received)
  from rn_stock_doc_lines where stock_doc_id = new.id and special_order_id is not null and qty_received > 0;
  update rn_special_orders o set van_id = new.location_id
  from rn_stock_doc_lines l where l.stock_doc_id = new.id and l.special_order_id = o.id and l.qty_received > 0;
  perform private.open_calls((
    select coalesce(jsonb_agg(jsonb_build_object('id', special_order_id, 'qty', qty_received)), '[]')
    from rn_stock_doc_lines where stock_doc_id = new.id and special_order_id is not null and qty_received > 0));

  -- A special order of which nobody has said anything came onto the ticket while it was being signed. One that was not there waits in the
  -- warehouse for the van's next ticket.
  for missed in
    select o.id, l.qty_received is null and private.is_set_aside(o) as is_unseen
    from rn_stock_doc_lines l join rn_special_orders o on o.id = l.special_order_id
    where l.stock_doc_id = new.id and coalesce(l.qty_received, 0) <= 0
    order by is_unseen
  loop
    if missed.is_unseen then
      perform private.send_special_order(missed.id);
    else
      update rn_special_orders set loaded_at = null where id = missed.id;
    end if;
  end loop;

  -- Stock moves last: nobody who waits for a van or the warehouse may have what is still wanted here.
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
  return null;
end $$;
create trigger rn_stock_docs_30_load after update on rn_stock_docs
  for each row when (new.kind = 'load' and new.status = 'posted' and old.status = 'draft') execute function private.post_load();

-- What somebody does at a van or in the warehouse happens as a whole. Each act runs as its caller, answers what is on hand then, and changes
-- nothing when it is sent again.

create function private.on_hand(place uuid) returns jsonb language sql stable as $$
  select coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'on_hand', on_hand, 'last_moved', last_moved) order by part_no), '[]')
  from rn_stock_on_hand where location_id = place $$;

-- Receives a load. Answers null if the load is not there any more.
--   p_lines    what the person has counted: `id`, `part_no`, `asked` and `received` of each line
--   p_seen     the load's lines as the person has seen them, as in `rn_stock_docs.seen`
-- If somebody has added or corrected lines since, nothing is written, and these lines are answered as `changed`. Else the load is on the van, and
-- this answers
--   otherwise  the parts of which the van has received another quantity than was counted here, if the load had been received before
--   mine       whether this login has received the load
--   hand       what the van holds now
create function rn_load_receive(p_load uuid, p_lines jsonb, p_seen jsonb) returns jsonb
language plpgsql as $$
declare
  load rn_stock_docs;
  changed jsonb;
begin
  perform private.hold();
  -- Waits while somebody adds to the load, signs it or receives it.
  select * into load from rn_stock_docs where id = p_load and kind = 'load' for no key update;
  if not found then return null; end if;

  if load.status = 'draft' and not private.has_moved(load.id) then
    select jsonb_agg(l order by sort, id) into changed from private.unseen_lines(load.id, p_seen) l;
    if changed is not null then return jsonb_build_object('changed', changed); end if;

    update rn_stock_doc_lines l
    set qty_received = coalesce((select received from jsonb_to_recordset(p_lines) c (id uuid, received numeric) where c.id = l.id), 0)
    where stock_doc_id = load.id;
    insert into rn_stock_doc_lines (id, distributor_id, stock_doc_id, product_id, part_no, qty_requested, qty_received, sort, added_at)
    select c.id, load.distributor_id, load.id, p.id, c.part_no, case when load.verified_by is null then c.asked else 0 end, c.received,
           (select coalesce(max(sort), -1) from rn_stock_doc_lines where stock_doc_id = load.id) + row_number() over (), now()
    from jsonb_to_recordset(p_lines) c (id uuid, part_no text, asked numeric, received numeric)
    left join private.product_of(c.part_no, load.distributor_id) p on true
    where c.received > 0 and not exists (select from rn_stock_doc_lines where id = c.id);
  end if;
  if load.status = 'draft' then
    -- With this, a trigger books the goods onto the van (`private.post_load`).
    update rn_stock_docs set status = 'posted' where id = load.id;
    perform private.check(found, 'This load can no longer be changed.');
  end if;

  return (
    select jsonb_build_object(
      'otherwise', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'counted', counted, 'taken', taken)) filter (where counted <> taken), '[]'),
      'mine', load.status = 'draft' or exists (select from rn_stock_moves where stock_doc_id = load.id and location_id = load.location_id and created_by = auth.uid()),
      'hand', private.on_hand(load.location_id))
    from (
      select coalesce(l.part_no, c.part_no) as part_no, coalesce(round(c.received, 3), 0) as counted, coalesce(l.qty_received, 0) as taken
      from jsonb_to_recordset(p_lines) c (id uuid, part_no text, received numeric)
      full join (select * from rn_stock_doc_lines where stock_doc_id = load.id) l on l.id = c.id
    ) line);
end $$;

-- Writes the movements of a count: for each part, the difference between what was counted and what the place held.
create function private.adjust(count uuid, place uuid, sheet jsonb) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(
    exists (select from rn_stock_docs where id = count and kind = 'count' and location_id = place and created_by = auth.uid()),
    'This count can no longer be changed.');
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, counted, expected, created_by)
  select d.distributor_id, d.location_id, r.product_id, r.part_no, r.counted - r.held, 'count', d.id, r.counted, r.held, auth.uid()
  from rn_stock_docs d, private.counted_rows(d.location_id, d.id, sheet) r
  where d.id = count;
end $$;

-- What is between two places while somebody counts one of them, by `part_no` and `qty`: `gone` has left it and may still stand about, and of what is
-- `coming` nobody can know whether it is there already.
create function rn_on_the_way(p_location uuid) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(p_location = any (private.covered_locations()), 'This stock location is outside your reach.');
  return (
    with line as (
      select l.part_no, coalesce(l.qty_received, l.qty_requested) as qty, gives,
             case when gives then private.left_at(d, l) is not null when d.kind = 'load' then not private.awaits_pull(d) else d.sent_at is not null end as away
      from rn_stock_docs d
      join rn_stock_doc_lines l on l.stock_doc_id = d.id,
      lateral (select p_location is not distinct from case d.kind when 'load' then d.counterparty_location_id else d.location_id end as gives) g
      where d.status = 'draft' and d.kind in ('load', 'transfer') and p_location in (d.location_id, d.counterparty_location_id)
      union all
      select g.part_no, g.qty, true, true
      from rn_stock_locations w
      join rn_invoices i on i.distributor_id = w.distributor_id and i.status = 'ordered' and i.pulled_at is not null and i.delivered_at is null
      cross join lateral private.given_by(w.id, i.id) g
      where w.id = p_location and w.kind = 'warehouse'
    ), part as (
      select gives, part_no, sum(qty) as qty from line where away and qty > 0 group by 1, 2
    )
    select jsonb_build_object(
      'gone', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', qty) order by part_no) filter (where gives), '[]'),
      'coming', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', qty) order by part_no) filter (where not gives), '[]'))
    from part);
end $$;

-- Posts a count: the place then holds what was counted there. Answers `hand`, what it holds now. If the stock of a counted part has changed since the
-- sheet was opened, nothing is written, and `moved` answers which parts have changed, and by how much.
-- `p_lines`: the rows of the count sheet, each with `part_no`, `counted` (null if it was not counted) and `seen`, the stock that the sheet has shown,
-- by each spelling of the part number, such as `{"0012": 3, "12": 1}`.
create function rn_count_post(p_id uuid, p_location uuid, p_lines jsonb) returns jsonb
language plpgsql as $$
declare
  moved jsonb;
begin
  perform private.hold();
  perform private.check(p_location = any (private.covered_locations()), 'This stock location is outside your reach.');
  perform private.hold_location(p_location);
  -- Rows that an earlier press has posted are done, whatever has moved since then.
  p_lines := (
    select coalesce(jsonb_agg(l), '[]') from jsonb_array_elements(p_lines) l
    where (l ->> 'counted')::numeric = (
      select counted from rn_stock_moves where stock_doc_id = p_id and part_no = l ->> 'part_no' order by occurred_at desc limit 1) is not true);
  select jsonb_agg(jsonb_build_object('part_no', part_no, 'by', held - own - was) order by part_no) into moved
  from private.counted_rows(p_location, p_id, p_lines) where held - own <> was;
  if moved is null then
    insert into rn_stock_docs (id, distributor_id, location_id, kind, status, notes)
    select p_id, private.my_distributor(), p_location, 'count', 'posted',
           format('%s counted, %s adjusted', count(*), count(*) filter (where counted <> held))
    from private.counted_rows(p_location, p_id, p_lines)
    on conflict (id) do nothing;
    perform private.adjust(p_id, p_location, p_lines);
  end if;
  return jsonb_build_object('moved', moved, 'hand', private.on_hand(p_location));
end $$;

-- Posts goods that a supplier has brought to a van or to the warehouse. `p_lines`: the `part_no` and `qty` of each part. Answers `received`, the
-- quantities that are posted under `p_id`, and `hand`, what the place holds now. If an earlier press has posted them already, those count, and
-- nothing is written.
create function rn_receipt_post(p_id uuid, p_location uuid, p_lines jsonb) returns jsonb
language plpgsql as $$
begin
  perform private.hold();
  insert into rn_stock_docs (id, distributor_id, location_id, kind, status, notes)
  select p_id, private.my_distributor(), p_location, 'receipt', 'posted',
         format('%s line%s, %s units received', count(*), case when count(*) <> 1 then 's' end, trim_scale(round(sum(qty), 3)))
  from jsonb_to_recordset(p_lines) l (qty numeric)
  on conflict (id) do nothing;
  if found then
    insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
    select private.my_distributor(), p_location, p.id, l.part_no, l.qty, 'purchase', p_id, auth.uid()
    from jsonb_to_recordset(p_lines) l (part_no text, qty numeric)
    left join private.product_of(l.part_no) p on true;
  end if;
  return jsonb_build_object(
    'received', (select jsonb_object_agg(part_no, qty) from rn_stock_moves where stock_doc_id = p_id), 'hand', private.on_hand(p_location));
end $$;

-- A transfer as its sheet shows it, with its lines, both vans and the people who have signed. Null if this login can't read it.
create function rn_transfer(p_id uuid) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'doc', d,
    'lines', (select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_stock_doc_lines l where stock_doc_id = d.id),
    'from', (select name from rn_stock_locations where id = d.location_id),
    'to', (select name from rn_stock_locations where id = d.counterparty_location_id),
    'sender', rn_person_name(d.sent_by), 'receiver', rn_person_name(d.received_by))
  from rn_stock_docs d where id = p_id and kind = 'transfer' $$;

-- Sends goods to another van, whose rep then has to sign for them. `p_lines`: rows as for `rn_count_post`, but with the quantity to send as
-- `counted`. Answers the transfer. If an earlier press has sent it already, that one counts, and nothing is written.
-- If the van holds less than is to be sent, nothing is written either, and the answer has only `hand`: what the van holds now.
create function rn_transfer_send(p_id uuid, p_from uuid, p_to uuid, p_day date, p_lines jsonb) returns jsonb
language plpgsql as $$
begin
  perform private.hold();
  perform private.check((select bool_and(counted > 0) from jsonb_to_recordset(p_lines) l (counted numeric)), 'Nothing is marked to go.');
  -- Takes only the lock of `private.lock_van`, and not the van's row as `private.hold_location` does. The transfer refers to the rows of both vans,
  -- so two vans that send to each other would each wait for the other.
  perform private.lock_van(p_from);
  if not exists (select from rn_stock_docs where id = p_id) then
    if exists (select from private.counted_rows(p_from, null, p_lines) where counted > held) then
      return jsonb_build_object('hand', private.on_hand(p_from));
    end if;
    insert into rn_stock_docs (id, distributor_id, location_id, counterparty_location_id, kind, status, doc_date, notes)
    select p_id, private.my_distributor(), p_from, p_to, 'transfer', 'draft', p_day,
           format('%s line%s, %s units to %s', count(*), case when count(*) <> 1 then 's' end, trim_scale(round(sum(counted), 3)),
                  (select name from rn_stock_locations where id = p_to))
    from jsonb_to_recordset(p_lines) l (counted numeric)
    on conflict (id) do nothing;
    if found then
      insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, sort)
      select private.my_distributor(), p_id, p.id, l.part_no, l.counted, l.nth - 1
      from rows from (jsonb_to_recordset(p_lines) as (part_no text, counted numeric)) with ordinality l (part_no, counted, nth)
      left join private.product_of(l.part_no) p on true;
      update rn_stock_docs set sent_at = now() where id = p_id;
    end if;
  end if;
  return rn_transfer(p_id);
end $$;

-- The receiving van signs for a transfer, and the goods move from one van to the other. Answers the transfer, and what the receiving van holds now
-- (`hand`). If the transfer was completed or declined before, nothing changes.
create function rn_transfer_sign(p_id uuid) returns jsonb
language plpgsql as $$
declare
  doc rn_stock_docs;
begin
  perform private.hold();
  select * into doc from rn_stock_docs where id = p_id and kind = 'transfer' for no key update;
  if doc.status = 'draft' then
    -- The transfer may be signed for already, without its movements: a device may write both one after the other.
    if doc.received_at is null then update rn_stock_docs set received_at = now() where id = p_id; end if;
    if not private.has_moved(p_id) then
      insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
      select distributor_id, place, product_id, part_no, qty, 'transfer', p_id, auth.uid()
      from rn_stock_doc_lines,
      lateral (values (doc.location_id, -qty_requested), (doc.counterparty_location_id, qty_requested)) m (place, qty)
      where stock_doc_id = p_id and qty_requested > 0 order by sort;
    end if;
    update rn_stock_docs set status = 'posted', posted_at = now() where id = p_id;
  end if;
  return rn_transfer(p_id) || jsonb_build_object('hand', private.on_hand(doc.counterparty_location_id));
end $$;

-- Declines a transfer, if the receiving van hasn't signed for it yet. Either van can do so. Answers the transfer as it is now.
create function rn_transfer_decline(p_id uuid) returns jsonb
language plpgsql as $$
begin
  perform private.hold();
  -- If the goods had left already, a trigger makes sure that the sending van has them again (`private.bring_back`).
  update rn_stock_docs set status = 'void' where id = p_id and kind = 'transfer' and status = 'draft' and received_at is null;
  return rn_transfer(p_id);
end $$;
