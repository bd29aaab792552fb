-- The receiving van signs for a transfer, and the goods move from one van to the other. Answers the transfer, and what the receiving van holds now
-- (`hand`). If the transfer was completed or declined before, nothing changes.
create or replace function rn_transfer_sign(p_id uuid) returns jsonb
language plpgsql as $$
declare
  doc rn_stock_docs;
begin
  perform private.hold();
  select * into doc from rn_stock_docs where id = p_id and kind = 'transfer' for no key update;
  if doc.status = 'draft' then
    -- The transfer may be signed for already, without its movements: a device may write both one after the other.
    if doc.received_at is null then update rn_stock_docs set received_at = now() where id = p_id; end if;
    if not private.has_moved(p_id) then
      insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
      select distributor_id, place, product_id, part_no, qty, 'transfer', p_id, auth.uid()
      from rn_stock_doc_lines,
      lateral (values (doc.location_id, -qty_requested), (doc.counterparty_location_id, qty_requested)) m (place, qty)
      where stock_doc_id = p_id and qty_requested > 0 order by sort;
    end if;
    update rn_stock_docs set status = 'posted', posted_at = now() where id = p_id;
  end if;
  return rn_transfer(p_id) || jsonb_build_object('hand', private.on_hand(doc.counterparty_location_id));
end $$;
