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
