-- What a store has turned down nobody brings it any more. On its load ticket it stays only once the warehouse has fetched it.
create or replace function private.turndown_effect() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  ticket rn_stock_docs;
  lines integer;
begin
  -- Waits for whoever pulls it at this moment.
  select d.* into ticket from rn_stock_docs d
  where status = 'draft' and id in (select stock_doc_id from rn_stock_doc_lines where special_order_id = new.special_order_id) for update;
  delete from rn_stock_doc_lines l
  where stock_doc_id = ticket.id and special_order_id = new.special_order_id and coalesce(qty_received, 0) = 0 and private.left_at(ticket, l) is null;
  if found then
    select count(*) into lines from rn_stock_doc_lines where stock_doc_id = ticket.id;
    delete from rn_stock_docs where id = ticket.id and lines = 0 and not exists (select from rn_invoices where rides_on = ticket.id);
    -- With fewer lines than it speaks of it would read as one whose lines were lost.
    update rn_stock_docs set notes = lines || ' lines requested' where id = ticket.id and substring(notes from '^(\d+) lines? requested')::integer > lines;
  end if;
  update rn_special_orders set refused_at = now() where id = new.special_order_id and refused_at is null;
  perform private.trim_opened_calls(new.account_id, array(
    select private.part_of(product_id, part_no, distributor_id) from rn_special_orders where id = new.special_order_id));
  return null;
end $$;
