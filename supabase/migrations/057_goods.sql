set local check_function_bodies = off;

-- As before, but goods on a load that the warehouse is asked to discard don't count as coming. Only its special orders do, as long as they are set aside
-- in the warehouse: another ticket brings them.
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
    join rn_stock_docs d on d.location_id = v.id and d.kind = 'load' and d.status = 'draft'
    join rn_stock_doc_lines l on l.stock_doc_id = d.id and (d.id is distinct from p_ticket or l.special_order_id is not null)
      -- The goods of a special order are for its store alone, so they cover no other order. But once the rep has taken over the store's delivery from
      -- a driver, its call orders these goods, too, and they count.
      and not exists (select from rn_special_orders o where o.id = l.special_order_id and private.is_set_aside(o) and not private.is_carried(account_id))
      and (d.discard_requested_by is null or exists (select from rn_special_orders o where o.id = l.special_order_id and private.is_set_aside(o)))
    left join private.product_of(l.part_no) p on true
    where v.territory_id = p_territory
    group by 1
  ) t using (part_no),
  lateral (select committed + forecast - greatest(on_hand, 0) - coalesce(coming, 0) as need) n
  where need > 0 $$;

-- Sends a special order on its way when somebody marks it filled on the page. If a stock order or the warehouse's shelf fills it,
-- `rn_stock_order_receive` or `private.fill_from_shelf` sends it.
create function private.send_filled() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- Of two special orders that are marked at the same moment, the second one waits here. Otherwise each would get a call or a load ticket of its own.
  perform pg_advisory_xact_lock(hashtextextended('filled ' || new.distributor_id, 0));
  perform private.send_special_order(new.id);
  return null;
end $$;
create trigger rn_special_orders_40_send after update on rn_special_orders for each row
  when (old.fulfilled_at is null and new.fulfilled_at is not null and new.van_id is null and private.from_page())
  execute function private.send_filled();

-- A special order whose line is gone rides on no ticket any more. If its whole ticket was discarded, it joins another one of its van that nobody has
-- pulled yet. Without such a ticket, or while somebody is just saving that one, it waits for the van's next ticket.
create or replace function private.unload_special_order() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  ticket rn_stock_docs;
begin
  update rn_special_orders set loaded_at = null where id = old.special_order_id;
  if exists (select from rn_stock_docs where id = old.stock_doc_id) then return null; end if;
  select d.* into ticket
  from rn_special_orders o
  join accounts a on a.id = o.account_id
  join rn_stock_locations v on v.territory_id = a.territory_id
  join rn_stock_docs d on d.location_id = v.id and d.kind = 'load' and d.status = 'draft'
  where o.id = old.special_order_id and d.pulled_by is null and d.verified_by is null and d.discard_requested_by is null and not private.has_moved(d.id)
  order by d.doc_date desc, d.created_at desc limit 1 for update of d skip locked;
  if found then perform private.load_special_orders(ticket, old.special_order_id); end if;
  return null;
end $$;

-- As before, and goods of a stock order that nobody has received yet count as `coming` to the warehouse.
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
      union all
      select l.part_no, l.qty_requested, false, true
      from rn_stock_docs d join rn_stock_doc_lines l on l.stock_doc_id = d.id
      where d.location_id = p_location and d.kind = 'order' and d.status = 'draft'
    ), part as (
      select gives, part_no, sum(qty) as qty from line where away and qty > 0 group by 1, 2
    )
    select jsonb_build_object(
      'gone', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', qty) order by part_no) filter (where gives), '[]'),
      'coming', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'qty', qty) order by part_no) filter (where not gives), '[]'))
    from part);
end $$;
