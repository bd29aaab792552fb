-- Goods on their way from or to a place that somebody counts, each with `part_no` and `qty`. `gone`: pulled or sent from there, but perhaps still
-- lying there. `coming`: on their way there, and perhaps there already. Only the person who counts can see that.
-- Goods of a stock order that nobody has received yet count as `coming` to the warehouse.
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
