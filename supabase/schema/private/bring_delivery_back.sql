-- A delivery that isn't made puts back what was pulled for it, and one that a store has taken some of the rest. The ledger has that there still, unless
-- somebody has counted without it meanwhile.
create or replace function private.bring_delivery_back() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, note, created_by)
  select old.distributor_id, w.id, l.product_id, l.part_no, g.qty, 'return', 'Back from a delivery that was not made', auth.uid()
  from rn_stock_locations w cross join lateral private.given_by(old.id) l
  cross join lateral (select case new.status when 'signed' then l.back else l.qty + l.back end as qty) g
  where w.distributor_id = old.distributor_id and w.kind = 'warehouse' and w.active
    and g.qty > 0 and private.count_after(old.pulled_at, w.id, l.product_id, l.part_no, old.distributor_id) is not null;
  -- Pulled anew it is another box.
  if new.pulled_at is null then update rn_invoice_lines set qty_back = null where invoice_id = old.id and qty_back is not null; end if;
  return null;
end $$;
