-- An arrived special order is billed by the person who has its goods: the rep has what lies on the van, a driver what lies in the warehouse. If vans
-- carry the part anyway, each of them hands over goods of their own stock, and these fulfill the special order.
set local check_function_bodies = off;

-- Whether the store has an open call whose goods the rep brings in place of a driver (`rn_call_carry`).
create function private.is_carried(store uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (select from rn_visits where account_id = store and status = 'open' and carried_by_rep);
end $$;

-- Whether it lies with whoever hands over: on the van that serves its store, or in the building, on no ticket, for a driver. Without `delivered`
-- either will do. What was sold without signal was on the van whose seal it brings. The page has the same rule in `requests/arrivals.ts`.
drop function private.is_at_hand(rn_special_orders);
create function private.is_at_hand(special rn_special_orders, delivered boolean default null) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return special.status = 'fulfilled' and special.refused_at is null
    and (delivered is not true and (special.van_id is not distinct from private.van_of(special.account_id)
        or exists (select from rn_stock_locations where id = special.van_id and territory_id = private.giving_territory(null, special.account_id)))
      or delivered is not false and special.van_id is null and special.loaded_at is null
        and coalesce(delivered, private.is_driven_to(special.account_id)));
end $$;

-- What a call still owes, line by line. Of what no van carries its open paper bills what lies with whoever hands that paper's goods over.
create or replace function private.owed(call uuid, free uuid[] default '{}') returns table (line uuid, part text, qty numeric, awaited boolean)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
declare
  visit constant rn_visits := (select v from rn_visits v where v.id = call);
  -- By kind whether what is being written anew is a driver's to hand over. Without such paper either may still bill.
  driven constant jsonb := (select jsonb_object_agg(kind, status = 'ordered') from rn_invoices where id = any (free));
  is_over constant boolean := visit.status = 'complete' or exists (
    select from rn_invoices i where visit_id = call and i.status <> 'void' and private.is_again(i));
begin
  return query
    with ordered as materialized (
      select l.id, l.sort, l.ordered, private.part_of(l.product_id, l.part_no, l.distributor_id) as part,
        l.ordered > 0 and coalesce(p.special_order, false) and not private.is_thrown_away(visit.account_id) as special,
        (driven ->> case when coalesce(p.oem, '') <> '' then 'oem' else 'product' end)::boolean as delivered
      from rn_visit_lines l left join rn_products p on p.id = l.product_id
      where l.visit_id = call and l.ordered <> 0
    ), wanted as materialized (
      select s, private.part_of(s.product_id, s.part_no, s.distributor_id) as part from rn_special_orders s
      where s.account_id = visit.account_id and exists (select from ordered where special)
    ), special_order as (
      select w.part, coalesce(sum((s).qty) filter (where is_here), 0) as here,
        case when bool_or((s).status in ('declined', 'revoked')) then 'infinity' else coalesce(sum((s).qty) filter (where is_asked), 0) end as asked
      from (
        select w.part, w.s, h.is_here,
          not h.is_here and ((w.s).visit_id = call or i.id is null and (w.s).status = 'fulfilled' and (w.s).refused_at is null) as is_asked
        from wanted w join (select distinct ordered.part, delivered from ordered where special) o on o.part = w.part
        left join rn_invoices i on i.id = (w.s).invoice_id
        cross join lateral (select coalesce(case when i.id is null then not is_over and private.is_at_hand(w.s, delivered)
          when i.id = any (free) then private.is_at_hand(w.s, delivered) else i.visit_id = call end, false) as is_here offset 0) h) w
      where is_here or is_asked
      group by w.part
    ), billed as (
      select b.part, b.back, sum(b.qty) as qty from private.billed_on(call, free) b group by 1, 2
    ), settled as (
      -- Of a part's units, in the order of its lines, `billed` stand on paper, those up to `ready` are to be billed, and those
      -- beyond `asked` to be asked for.
      select o.*, sum(abs(o.ordered)) over (partition by o.part, o.ordered < 0 order by o.sort, o.id) as upto, coalesce(b.qty, 0) as billed,
        case when o.special then greatest(coalesce(b.qty, 0), coalesce(s.here, 0)) else 'infinity' end as ready, coalesce(s.asked, 0) as asked
      from ordered o left join billed b on b.part = o.part and b.back = (o.ordered < 0) left join special_order s on s.part = o.part
    )
    select s.id, s.part, u.qty, u.awaited
    from settled s
    cross join lateral (values
      (sign(s.ordered) * greatest(0, least(s.upto, s.ready) - greatest(s.upto - abs(s.ordered), s.billed)), false),
      (greatest(0, s.upto - greatest(s.upto - abs(s.ordered), s.ready + s.asked)), true)) u (qty, awaited)
    where s.special or not u.awaited;
end $$;

-- Whether a call has more to bill on paper of this kind than stands. What only others can hand over is none of its matter.
create or replace function private.is_owed(call uuid, paper rn_invoices) returns boolean language plpgsql stable as $$
begin
  return exists (
    select from private.order_of(call) o left join rn_products p on p.id = o.product_id
    where (o.kind, o.product_kind) = (paper.kind, coalesce(paper.product_kind, 'product'))
      and (p.special_order is not true or o.qty < 0 or private.is_thrown_away(paper.account_id) or exists (
        select from rn_special_orders s
        where s.account_id = paper.account_id and s.invoice_id is null and private.is_at_hand(s, paper.status is not distinct from 'ordered')
          and private.part_of(s.product_id, s.part_no, s.distributor_id) = o.part)));
end $$;

-- When special orders arrive, the database opens a call that orders them (`private.open_calls`). If some of them are then billed elsewhere or turned
-- down, this lowers the call's order to what still waits: otherwise the call would request the other units again. If it then orders nothing, it is
-- deleted. A call that somebody has saved since stays as it is.
-- `parts`: the parts that were billed or turned down, as `private.part_of` names them. `besides`: a call to leave alone, because its own paper bills
-- the goods.
create function private.trim_opened_calls(store uuid, parts text[], besides uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  opened uuid[];
begin
  if parts = '{}' then return; end if;
  with gone as (
    update rn_visit_lines l set ordered = nullif(least(l.ordered, (
      select coalesce(sum(o.qty), 0) from rn_special_orders o
      where o.account_id = store and o.status = 'fulfilled' and o.refused_at is null and o.invoice_id is null
        and private.part_of(o.product_id, o.part_no, o.distributor_id) = private.part_of(l.product_id, l.part_no, l.distributor_id))), 0)
    from rn_visits v
    where v.id = l.visit_id and v.account_id = store and v.id is distinct from besides
      and v.status = 'open' and v.source = 'app' and v.visited_by is null
      and private.part_of(l.product_id, l.part_no, l.distributor_id) = any (parts)
    returning l.visit_id
  )
  select array_agg(visit_id) into opened from gone;
  delete from rn_visits v
  where id = any (opened) and not exists (select from rn_visit_lines where visit_id = v.id and ordered is not null)
    and not exists (select from rn_invoices where visit_id = v.id);
end $$;

-- Closes a special order once it is approved that the store turns it down: nobody brings its goods any more, and they come off their load ticket,
-- unless the warehouse has already pulled them.
create or replace function private.turndown_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  ticket rn_stock_docs;
  lines integer;
begin
  -- If somebody is just pulling this ticket, the lock waits for that.
  select d.* into ticket from rn_stock_docs d
  where status = 'draft' and id in (select stock_doc_id from rn_stock_doc_lines where special_order_id = new.special_order_id) for update;
  delete from rn_stock_doc_lines l
  where stock_doc_id = ticket.id and special_order_id = new.special_order_id and coalesce(qty_received, 0) = 0 and private.left_at(ticket, l) is null;
  if found then
    select count(*) into lines from rn_stock_doc_lines where stock_doc_id = ticket.id;
    delete from rn_stock_docs where id = ticket.id and lines = 0 and not exists (select from rn_invoices where rides_on = ticket.id);
    -- The ticket's notes say how many lines it has. If they said too many, it would look as if lines were lost.
    update rn_stock_docs set notes = lines || ' lines requested' where id = ticket.id and substring(notes from '^(\d+) lines? requested')::integer > lines;
  end if;
  update rn_special_orders set refused_at = now() where id = new.special_order_id and refused_at is null;
  perform private.trim_opened_calls(new.account_id, array(
    select private.part_of(product_id, part_no, distributor_id) from rn_special_orders where id = new.special_order_id));
  return null;
end $$;

-- Decides which of the store's special orders this document bills (`invoice_id`), so that no goods are billed twice or requested again.
--   - The units on its lines go to special orders of the same part: first to those that lie with the person who hands over the goods, then to those
--     that the document had already, then to those that arrived first.
--   - A special order that the document had already, and that lies with this person, stays on it even if the units don't suffice.
--   - When a part comes off the document, its special orders go to another document of the call that has the part, or else wait again. If the goods
--     of that other document have left already, it only takes what had arrived before that, and no more than its lines have.
-- `going`: the document is being deleted, so its lines don't count.
create or replace function private.carry_special_orders(document uuid, going boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  d record;
begin
  select i.distributor_id, i.account_id, visit_id, i.status = 'ordered' as delivered, coalesce(carried_by_rep, false) as carried into d
  from rn_invoices i left join rn_visits v on v.id = visit_id where i.id = document;
  if not exists (select from rn_special_orders where account_id = d.account_id
                 and (invoice_id = document or invoice_id is null and status = 'fulfilled' and refused_at is null)) then return; end if;

  with line as (
    select i.id as carrier, i.created_at, p.part, sum(l.qty) as qty,
      case when i.status in ('issued', 'signed') or i.delivered_at is not null then coalesce(i.delivered_at, i.created_at) end as gone_at
    from rn_invoices i
    join rn_invoice_lines l on l.invoice_id = i.id and l.qty > 0
    cross join lateral (select private.part_of(l.product_id, l.part_no, l.distributor_id) as part) p
    where (i.id = document and not going or i.id <> document and i.visit_id = d.visit_id) and i.status <> 'void'
    group by i.id, p.part
  ), waiting as (
    select o.id, o.invoice_id, o.qty, o.fulfilled_at, p.part, lies_there, coalesce(sum(o.qty) over (
             partition by p.part order by lies_there desc, o.invoice_id is null, o.fulfilled_at, o.id
             rows between unbounded preceding and 1 preceding), 0) as before
    from rn_special_orders o
    cross join lateral (select private.part_of(o.product_id, o.part_no, o.distributor_id) as part) p
    cross join lateral (select private.is_at_hand(o, d.delivered) as lies_there offset 0) h
    where o.account_id = d.account_id and (o.invoice_id = document
      -- Its store's calls have it on their order once it lies on a van, whichever that is, and those that were taken over from a driver, too.
      or o.invoice_id is null and o.status = 'fulfilled' and o.refused_at is null
        and (lies_there or o.van_id is not null or d.carried or private.is_at_hand(o)))
  ), settled as (
    select w.id, case
      when here.part is not null then case when w.invoice_id = document and lies_there or w.before < here.qty then document end
      when w.invoice_id = document then (
        select carrier from line l
        where l.part = w.part and (gone_at is null or w.fulfilled_at < gone_at and w.before + w.qty <= l.qty - (
          select coalesce(sum(o.qty), 0) from rn_special_orders o
          where o.invoice_id = carrier and private.part_of(o.product_id, o.part_no, o.distributor_id) = w.part))
        order by created_at, carrier limit 1)
    end as carrier
    from waiting w left join line here on here.carrier = document and here.part = w.part
  )
  update rn_special_orders o set invoice_id = s.carrier, invoiced_at = case when s.carrier is not null then now() end
  from settled s
  where o.id = s.id and o.invoice_id is distinct from s.carrier and (o.invoice_id is null or o.invoice_id = document);

  perform private.trim_opened_calls(d.account_id, array(
    select private.part_of(product_id, part_no, distributor_id) from rn_special_orders where invoice_id = document), d.visit_id);
end $$;

drop function private.given_by(uuid, uuid);
-- The goods on a document, line by line, special orders included. `qty`: what the store gets. `back`: how many more were pulled for it, and come back
-- to the warehouse.
-- If a line has a part number that only the accounting system knows, the catalogue's number replaces it: otherwise these goods would be counted apart
-- from the rest of the part's stock.
create function private.given_by(document uuid) returns table (product_id uuid, part_no text, part text, qty numeric, back numeric)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  select l.product_id,
    -- `private.part_of` looks into the catalogue, so it is called only for the few lines whose number differs from the product's. As a condition of
    -- the join, it would run for every line.
    case when p.part_no <> l.part_no and private.part_of(null, l.part_no, l.distributor_id) <> p.id::text then p.part_no else l.part_no end,
    private.part_of(l.product_id, l.part_no, l.distributor_id), l.qty, coalesce(l.qty_back, 0)
  from rn_invoice_lines l left join rn_products p on p.id = l.product_id
  where l.invoice_id = document and (l.qty <> 0 or l.qty_back > 0);
end $$;

-- Moves stock when a document's goods are handed over: the rep's come off the van, a driver's out of the warehouse.
--   - If the books have no such place, only special orders are moved, from where they lie.
--   - A credit memo's quantities are negative, so its goods come back onto the van.
--   - Parts that the manufacturer bills (OEM) are moved only if the place has them on its books.
--   - When a document is voided, its goods are booked back.
create or replace function private.move_stock() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
  van uuid;
begin
  if new.status = 'void' then
    insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by)
    select distributor_id, location_id, product_id, part_no, -qty, 'return', invoice_id, auth.uid() from rn_stock_moves where invoice_id = new.id;
    return null;
  end if;
  if (old.status, new.status) not in (('draft', 'issued'), ('ordered', 'signed'))
    -- It may be signed again.
    or exists (select from rn_stock_moves where invoice_id = new.id) then return null; end if;

  select id into place from rn_stock_locations
  where active and case new.status when 'issued' then territory_id = new.territory_id else kind = 'warehouse' and distributor_id = new.distributor_id end;
  perform private.serve_special_orders(new.id);
  -- The store has got them off this shelf. What was set aside elsewhere is anybody's.
  van := case new.status when 'issued' then place end;
  update rn_special_orders set van_id = van, loaded_at = null
  where invoice_id = new.id and place is not null and (van_id is distinct from van or van is null and loaded_at is not null);
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by)
  with moved as (
    select place as lies, product_id, part_no, qty from private.given_by(new.id)
    where new.kind <> 'oem' or private.stock_of(place, part, new.distributor_id) is not null
    union all
    select coalesce(o.van_id, w.id), p.id, coalesce(p.part_no, o.part_no), o.qty
    from rn_special_orders o
    left join rn_stock_locations w on w.distributor_id = o.distributor_id and w.kind = 'warehouse' and w.active
    left join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id)
    where o.invoice_id = new.id and place is null
  )
  select new.distributor_id, lies, product_id, part_no, -qty, case new.kind when 'credit' then 'return' else 'sale' end, new.id, auth.uid()
  from moved where lies is not null and qty <> 0;
  return null;
end $$;

-- How much of a part the warehouse has free: its stock, less what is set aside for special orders, and less pulled goods that are still in its books.
-- They leave the books when the van or the store gets them, or when somebody counts without them. If a load or a delivery takes only some of a
-- special order, the rest stays set aside. Special orders that were turned down don't count.
create or replace function private.free_stock(warehouse uuid, part text, distributor uuid) returns numeric
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return coalesce(private.stock_of(warehouse, part, distributor), 0)
    - (select coalesce(sum(o.qty - coalesce(b.goes, l.goes, 0)), 0)
       from rn_special_orders o
       left join rn_invoices i on i.id = o.invoice_id and i.pulled_at is not null
       left join lateral private.brought(i.id, array(select id from rn_special_orders where invoice_id = i.id and refused_at is null)) b on b.id = o.id
       left join lateral (
         select least(o.qty, coalesce(l.qty_received, l.qty_requested)) as goes
         from rn_stock_doc_lines l join rn_stock_docs d on d.id = l.stock_doc_id and d.status = 'draft'
         where l.special_order_id = o.id and private.left_at(d, l) is not null) l on true
       where o.distributor_id = distributor and o.status = 'fulfilled' and private.is_set_aside(o)
         and private.part_of(o.product_id, o.part_no, o.distributor_id) = part)
    - (select coalesce(sum(coalesce(l.qty_received, l.qty_requested)), 0)
       from rn_stock_docs d join rn_stock_doc_lines l on l.stock_doc_id = d.id
       where d.counterparty_location_id = warehouse and d.kind = 'load' and d.status = 'draft' and private.left_at(d, l) is not null
         and private.part_of(l.product_id, l.part_no, l.distributor_id) = part
         and private.count_after(private.left_at(d, l), warehouse, l.product_id, l.part_no, distributor) is null)
    - (select coalesce(sum(g.qty + g.back), 0) from rn_invoices i cross join lateral private.given_by(i.id) g
       where i.distributor_id = distributor and i.status = 'ordered' and i.pulled_at is not null and i.delivered_at is null and g.part = free_stock.part
         and private.count_after(i.pulled_at, warehouse, g.product_id, g.part_no, distributor) is null);
end $$;

-- Goods on their way from or to a place that somebody counts, each with `part_no` and `qty`. `gone`: pulled or sent from there, but perhaps still
-- lying there. `coming`: on their way there, and perhaps there already. Only the person who counts can see that.
create or replace function rn_on_the_way(p_location uuid) returns jsonb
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
      select g.part_no, g.qty + g.back, true, true
      from rn_stock_locations w
      join rn_invoices i on i.distributor_id = w.distributor_id and i.status = 'ordered' and i.pulled_at is not null and i.delivered_at is null
      cross join lateral private.given_by(i.id) g
      where w.id = p_location and w.kind = 'warehouse'
    ), part as (
      select gives, part_no, sum(qty) as qty from line where away and qty > 0 group by 1, 2
    )
    select jsonb_build_object(
      'gone', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', qty) order by part_no) filter (where gives), '[]'),
      'coming', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', qty) order by part_no) filter (where not gives), '[]'))
    from part);
end $$;

-- Books a received load: its goods come out of the warehouse onto the van, with the special orders among them.
create or replace function private.post_load() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  -- The special orders on this load. Left out are those whose store has got the part from other stock meanwhile, or has turned it down: their goods
  -- are ordinary stock.
  specials constant uuid[] := array(
    select o.id from rn_stock_doc_lines l join rn_special_orders o on o.id = l.special_order_id where l.stock_doc_id = new.id and private.is_set_aside(o));
  missed record;
begin
  -- If only some of a special order came, the rest waits in the warehouse for the van's next ticket.
  perform private.split_special_order(special_order_id, qty_received)
  from rn_stock_doc_lines where stock_doc_id = new.id and special_order_id = any (specials) and qty_received > 0;
  update rn_special_orders o set van_id = new.location_id
  from rn_stock_doc_lines l where l.stock_doc_id = new.id and l.special_order_id = o.id and o.id = any (specials) and l.qty_received > 0;
  perform private.open_calls((
    select coalesce(jsonb_agg(jsonb_build_object('id', special_order_id, 'qty', qty_received)), '[]')
    from rn_stock_doc_lines where stock_doc_id = new.id and special_order_id = any (specials) and qty_received > 0));

  -- Special orders of which the van got nothing. If no quantity was entered (`is_unseen`), the line came onto the ticket while that was being signed:
  -- so the goods go onto another ticket now. If 0 was entered, they weren't there, and wait in the warehouse for the van's next ticket.
  for missed in
    select special_order_id as id, qty_received is null as is_unseen from rn_stock_doc_lines
    where stock_doc_id = new.id and special_order_id = any (specials) and coalesce(qty_received, 0) <= 0
    order by is_unseen
  loop
    if missed.is_unseen then
      perform private.send_special_order(missed.id);
    else
      update rn_special_orders set loaded_at = null where id = missed.id;
    end if;
  end loop;

  -- Movements come last, because they lock the van and the warehouse: somebody who waits for one of these may hold a row that is changed above.
  -- A device may have written the van's movements itself when the load was received.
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

-- When a draft is sent to the warehouse, a driver hands over its goods in place of the rep. Which special orders it bills depends on that.
create trigger rn_invoices_56_specials after update on rn_invoices for each row
  when (old.status = 'draft' and new.status = 'ordered') execute function private.release_special_orders();

-- When a rep takes over a delivery from the driver, the store's special orders in the warehouse go onto a load ticket for the van.
create function private.load_carried() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.send_special_order(o.id) from rn_special_orders o
  where account_id = new.account_id and status = 'fulfilled' and invoice_id is null and private.is_set_aside(o)
    and not exists (select from rn_special_order_turndowns t where t.special_order_id = o.id and t.status = 'requested');
  return null;
end $$;
create trigger rn_visits_40_carried after update on rn_visits for each row
  when (new.carried_by_rep and not old.carried_by_rep) execute function private.load_carried();

-- Locks a store while a rep takes over its delivery from the driver. A special order that arrives at this moment waits for that, and then goes to the
-- rep's van.
create function private.keep_store(store uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform from profiles where id = auth.uid() for share;
  perform from accounts where id = store for no key update;
end $$;

-- A rep takes over the delivery of a call from the driver: the call is open again, and the rep bills it at the store. The page has voided the call's
-- paper for the warehouse before that.
create function rn_call_carry(p_visit uuid) returns void language plpgsql as $$
declare
  store constant uuid := (select account_id from rn_visits where id = p_visit);
begin
  perform private.keep_store(store);
  perform private.work_store(store);
  -- With this, a trigger puts the store's special orders in the warehouse onto a load ticket (`private.load_carried`).
  update rn_visits set carried_by_rep = true, status = 'open' where id = p_visit;
  perform private.check(found, 'Your login may not change this call.');
end $$;

-- Special orders that count when the warehouse buys: those that wait for approval, those that are still to be bought, and those whose goods are set
-- aside in the warehouse, where nobody else may have them.
-- If a rep has taken over a store's delivery from the driver, set-aside parts that vans carry anyway are left out: what the rep's van needs includes
-- them already.
create or replace function rn_stock_order_specials() returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  return (
    select coalesce(jsonb_agg(jsonb_build_object(
      'id', id, 'product_id', product_id, 'part_no', part_no, 'description', description, 'qty', qty, 'status', status,
      'account_name', account_name, 'needed_by', needed_by) order by requested_at, id), '[]')
    from rn_special_orders o
    where distributor_id = private.my_distributor()
      and (status = 'requested' or status = 'approved' and stock_order_id is null
        or private.is_set_aside(o) and not (private.is_carried(account_id) and exists (
          select from rn_products where id::text = private.part_of(o.product_id, o.part_no, o.distributor_id) and special_order is not true))));
end $$;

create or replace function rn_suggest_load(p_territory uuid, p_from date, p_days integer, p_pct numeric, p_ticket uuid default null) returns jsonb
language sql stable set search_path = public, pg_temp as $$
  select coalesce(jsonb_agg(jsonb_build_object(
    'part_no', part_no, 'committed', committed, 'forecast', forecast, 'on_hand', on_hand, 'case_qty', case_qty,
    'why', concat_ws(' · ',
      case when committed > 0 then format('%s ordered on %s call%s', trim_scale(committed), orders, case when orders > 1 then 's' end) end,
      case when forecast > 0 then format('%s expected on %s call%s ahead', trim_scale(forecast), calls, case when calls > 1 then 's' end) end,
      case when on_hand <> 0 then format('%s on the van', trim_scale(on_hand)) end,
      case when coming > 0 then format('%s on a ticket that waits', trim_scale(coming)) end),
    'load_qty', private.load_qty(need, case_qty)) order by part_no), '[]')
  from private.load_demand(p_territory, p_from, p_days, p_pct)
  left join (
    select coalesce(p.part_no, private.part_name(null, l.part_no)) as part_no, sum(coalesce(l.qty_received, l.qty_requested)) as coming
    from rn_stock_locations v
    join rn_stock_docs d on d.location_id = v.id and d.kind = 'load' and d.status = 'draft' and d.id is distinct from p_ticket
    join rn_stock_doc_lines l on l.stock_doc_id = d.id
      -- What comes for a store beside its call is nobody's stock; a call that was taken over from a driver has ordered it.
      and not exists (select from rn_special_orders o where o.id = l.special_order_id and private.is_set_aside(o) and not private.is_carried(account_id))
    left join private.product_of(l.part_no) p on true
    where v.territory_id = p_territory
    group by 1
  ) t using (part_no),
  lateral (select committed + forecast - greatest(on_hand, 0) - coalesce(coming, 0) as need) n
  where need > 0 $$;
