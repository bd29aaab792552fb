-- Called when the goods of a document are handed over: its lines fill the special orders that are on it, those that arrived first before the others.
-- What the lines don't fill comes off the document and waits for other paper of the store. If the store takes a special order that it was about to
-- turn down, the request to turn it down is deleted, or stays only for the rest.
create or replace function private.serve_special_orders(document uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  special record;
  rest uuid;
begin
  for special in
    select * from private.brought(document, array(select id from rn_special_orders where invoice_id = document)) b where b.goes < b.qty
  loop
    if special.goes > 0 then
      rest := private.split_special_order(special.id, special.goes);
      update rn_special_order_turndowns set special_order_id = rest, qty = special.qty - special.goes
      where special_order_id = special.id and status = 'requested';
    else
      update rn_special_orders set invoice_id = null, invoiced_at = null where id = special.id;
    end if;
  end loop;
  if found then
    perform private.carry_special_orders(o.id) from rn_invoices d join rn_invoices o on o.visit_id = d.visit_id
    where d.id = document and o.id <> document and o.status in ('draft', 'ordered');
  end if;
  delete from rn_special_order_turndowns
  where status = 'requested' and special_order_id in (select id from rn_special_orders where invoice_id = document);
end $$;
