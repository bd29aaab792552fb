-- What a call still owes, as lines for its documents. `free`: documents that don't count as billing anything, because they are being rewritten.
--   kind, product_kind  which document bills the line. The kind `request` is for special orders that have still to be requested
--   ordered_as          the part number on the count sheet
--   part_no             the part number for the document
-- A new column also has to be added to `private.call_line`, to `private.take_over`, and to the page's `visit/paper/build.ts`, which makes paper on
-- the device.
create or replace function private.order_of(call uuid, free uuid[] default '{}') returns setof private.call_line
language plpgsql stable set plan_cache_mode = force_generic_plan as $$
declare
  visit constant rn_visits := (select v from rn_visits v where v.id = call);
  thrown constant boolean := private.is_thrown_away(visit.account_id);
  list constant uuid := private.value_list(visit.account_id);
begin
  return query
    with price as materialized (
      select private.part_of(product_id, part_no, visit.distributor_id) as part, part_no, container_cost, incentive_per_container
      from rn_account_pricing where account_id = visit.account_id
    )
    select case when o.awaited then 'request' when o.qty < 0 then 'credit' when is_oem then 'oem' else 'product' end,
      case when thrown and o.qty > 0 and not is_oem then coalesce(p.kind, 'product') else 'product' end,
      o.part, l.part_no, l.id, coalesce(p.bill_no, l.part_no), l.product_id, p.description, is_oem, o.qty,
      coalesce(c.container_cost, (select price from rn_current_prices where price_list_id = list and product_id = p.id and not is_oem)),
      c.incentive_per_container, l.note
    from private.owed(call, free) o
    join rn_visit_lines l on l.id = o.line
    left join rn_products p on p.id = l.product_id
    cross join lateral (select coalesce(p.oem, '') <> '' as is_oem) k
    left join lateral (select * from price where not is_oem and part = o.part order by part_no = l.part_no desc limit 1) c on true
    where o.qty <> 0
    order by l.sort, l.id;
end $$;
