-- What the warehouse holds, for computing what to buy: each part with `part_no` and `on_hand`. Pulled goods that no van or store has yet are included
-- even if a count has taken them off the books: otherwise they would be bought again.
create or replace function rn_stock_order_shelf() returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  warehouse constant uuid := (
    select id from rn_stock_locations where distributor_id = private.my_distributor() and kind = 'warehouse' and active);
begin
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  return (
    select coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'on_hand', qty) order by part_no), '[]')
    from (
      select part_no, sum(qty) as qty
      from (
        select part_no, qty from private.stock where location_id = warehouse
        union all
        select l.part_no, coalesce(l.qty_received, l.qty_requested)
        from rn_stock_docs d join rn_stock_doc_lines l on l.stock_doc_id = d.id
        where d.counterparty_location_id = warehouse and d.kind = 'load' and d.status = 'draft'
          and private.count_after(private.left_at(d, l), warehouse, l.product_id, l.part_no, l.distributor_id) is not null
        union all
        select g.part_no, g.qty + g.back
        from rn_invoices i cross join lateral private.given_by(i.id) g
        where i.distributor_id = private.my_distributor() and i.status = 'ordered' and i.pulled_at is not null and i.delivered_at is null
          and private.count_after(i.pulled_at, warehouse, g.product_id, g.part_no, i.distributor_id) is not null) s
      group by part_no) p);
end $$;
