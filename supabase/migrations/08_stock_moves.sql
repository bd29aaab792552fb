-- What the vans and the warehouse hold. On hand is never stored: it is the sum of signed movements, and each hangs on its paper.
set local check_function_bodies = off;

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

-- A machine leaves and comes back in turns. One of its movements taken out from among the others would let it come back twice.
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
-- Taken out again with the customer's document, or when a machine's paper could not be finished.
create policy removes on rn_stock_moves for delete using (distributor_id = (select private.my_distributor()) and (
  invoice_id is not null and (select private.is_admin())
  or equipment_id is not null and not private.has_moved_since(equipment_id, created_at) and exists (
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
  perform from rn_account_equipment where id in (select equipment_id from written) order by id for no key update;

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
          where r.stock_doc_id = d.id and r.part_no = w.part_no and r.qty_requested > 0
            and w.qty = case w.location_id when d.location_id then -r.qty_requested when d.counterparty_location_id then r.qty_requested end)
        when 'equipment' then w.location_id = d.location_id and (w.reason, w.qty) in (('placement', -1), ('return', 1)) and exists (
          select from rn_account_equipment e
          where e.id = w.equipment_id and e.part_no = w.part_no and (
            l.kind = 'warehouse' or l.id = any (covered)
            -- The van that served the store when the machine came, or one that it left from.
            or l.territory_id = e.territory_id
            or exists (select from rn_stock_moves m where m.equipment_id = e.id and m.location_id = l.id and m.created_at < w.created_at)))
        else false end is not true)
    and not exists (
      select from (
        select id, qty, lag(qty) over (partition by equipment_id order by created_at, id) as before
        from rn_stock_moves where equipment_id in (select equipment_id from written)) story
      where qty = before and id in (select id from written)),
    'This movement does not fit its document.');

  perform private.check(not exists (
    select from rn_stock_moves where stock_doc_id in (select stock_doc_id from written where reason = 'transfer')
    group by stock_doc_id, part_no having sum(qty) <> 0),
    'A transfer moves the same goods at both vans.');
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
