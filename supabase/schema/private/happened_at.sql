-- When the goods of a movement changed places, which may be long before the movement is written. Null means just now. This time tells whether a stock
-- count has seen the change already (`private.settle_counts`).
create or replace function private.happened_at(move rn_stock_moves) returns timestamptz
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  doc rn_stock_docs;
begin
  -- A void document gives its goods back now.
  if move.invoice_id is not null then
    return (
      select case when exists (select from rn_stock_locations where id = move.location_id and kind = 'warehouse') then coalesce(pulled_at, signed_at)
        else signed_at end
      from rn_invoices where id = move.invoice_id and status <> 'void');
  end if;
  select * into doc from rn_stock_docs where id = move.stock_doc_id;
  return case
    when doc.kind in ('load', 'transfer') and move.qty < 0 then (
      -- If several lines have the same part and quantity, each movement takes the time of another one.
      select private.left_at(doc, l) from rn_stock_doc_lines l
      where stock_doc_id = doc.id and (part_no = move.part_no or product_id = move.product_id) and coalesce(qty_received, qty_requested) = -move.qty
      order by 1 limit 1 offset (
        select count(*) from rn_stock_moves
        where stock_doc_id = doc.id and location_id = move.location_id and (part_no = move.part_no or product_id = move.product_id)
          and qty = move.qty))
    -- If the transfer was signed for in this transaction, its goods arrive just now. The transaction may have waited for a count of the van, which
    -- has not seen them yet.
    when doc.kind = 'transfer' then case when doc.received_at < now() then doc.received_at end
    -- If a return is undone, or a machine deleted, the new movement has the time of the one that it takes back. The notes tell whether that is so:
    -- `private.move_machines` writes them.
    when doc.kind = 'equipment' and doc.notes ~ '^(Return undone|Deleted) ' then (
      select occurred_at from rn_stock_moves
      where equipment_id = move.equipment_id and sign(qty) = -sign(move.qty) order by created_at desc, id desc limit 1)
    when doc.kind = 'equipment' then clock_timestamp() - (private.today(doc.distributor_id) - doc.doc_date) * interval '1 day' end;
end $$;
