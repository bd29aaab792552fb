-- As before. Each part also has its `need`: how many units the van lacks, before `load_qty` rounds them.
create or replace function rn_suggest_load(p_territory uuid, p_from date, p_days integer, p_pct numeric, p_ticket uuid default null) returns jsonb
language sql stable set search_path = public, pg_temp as $$
  select coalesce(jsonb_agg(jsonb_build_object(
    'part_no', part_no, 'committed', committed, 'forecast', forecast, 'on_hand', on_hand, 'case_qty', case_qty,
    'why', concat_ws(' · ',
      case when committed > 0 then format('%s ordered on %s call%s', trim_scale(committed), orders, case when orders > 1 then 's' end) end,
      case when forecast > 0 then format('%s expected on %s call%s ahead', trim_scale(forecast), calls, case when calls > 1 then 's' end) end,
      case when on_hand <> 0 then format('%s on the van', trim_scale(on_hand)) end,
      case when coming > 0 then format('%s on a ticket that waits', trim_scale(coming)) end),
    'need', need, 'load_qty', private.load_qty(need, case_qty)) order by part_no), '[]')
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
