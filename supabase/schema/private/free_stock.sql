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
