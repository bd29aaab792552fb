-- Puts special orders onto a load ticket: those that are set aside in the warehouse for the stores that the ticket's van serves, and that are on no
-- other ticket. `only_this`: only this special order.
create or replace function private.load_special_orders(ticket rn_stock_docs, only_this uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  with riding as (
    update rn_special_orders o set loaded_at = now()
    from accounts a join rn_stock_locations v on v.territory_id = a.territory_id
    where v.id = ticket.location_id and a.id = o.account_id and o.status = 'fulfilled' and o.id = coalesce(only_this, o.id)
      and private.is_set_aside(o) and not private.is_driven_to(a.id)
      -- This asks the updated row, not the tickets: of two tickets that are begun at once, the second one then sees that the first has the order.
      and o.loaded_at is null
      and not exists (select from rn_invoices where id = o.invoice_id and status = 'ordered')
      and not exists (select from rn_special_order_turndowns t where t.special_order_id = o.id and t.status = 'requested')
    returning o.*, a.name as store
  )
  insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, sort, note, added_at, special_order_id)
  select r.distributor_id, ticket.id, p.id, coalesce(p.part_no, r.part_no), ceil(r.qty),
         -- These lines come last, even on a new ticket, whose other lines are written only later.
         (select coalesce(max(sort), 999) from rn_stock_doc_lines where stock_doc_id = ticket.id) + row_number() over (order by r.requested_at, r.id),
         'Special order for ' || r.store, case when ticket.created_at < now() then now() end, r.id
  from riding r left join rn_products p on p.id::text = private.part_of(r.product_id, r.part_no, r.distributor_id);
end $$;
