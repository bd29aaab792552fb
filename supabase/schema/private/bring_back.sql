-- If a load is discarded, or a transfer declined, goods that had left already come back to the place that gave them. No movement has taken them off
-- its stock yet. So they are only put back if somebody has counted that place without them meanwhile.
create or replace function private.bring_back() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  giver constant uuid := case old.kind when 'load' then old.counterparty_location_id else old.location_id end;
begin
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, note, created_by)
  select distributor_id, giver, product_id, part_no, coalesce(qty_received, qty_requested), old.kind, 'Back from a ' || old.kind || ' that was not wanted', auth.uid()
  from rn_stock_doc_lines l
  where stock_doc_id = old.id and coalesce(qty_received, qty_requested) > 0
    and private.count_after(private.left_at(old, l), giver, product_id, part_no, distributor_id) is not null;
  return old;
end $$;
