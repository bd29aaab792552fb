-- Moves stock when a document's goods are handed over: the rep's come off the van, a driver's out of the warehouse.
--   - If the books have no such place, only special orders are moved, from where they lie.
--   - A credit memo's quantities are negative, so its goods come back onto the van.
--   - Parts that the manufacturer bills (OEM) are moved only if the place has them on its books.
--   - When a document is voided, its goods are booked back.
-- Without a warehouse in the books, special orders are booked onto the van when they arrive, even those that lie in the warehouse building
-- for a driver. If a count of the van has found such goods missing since, the count has taken them off its stock, so the delivery doesn't take them
-- off again.
create or replace function private.move_stock() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
  van uuid;
begin
  if new.status = 'void' then
    insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by)
    select distributor_id, location_id, product_id, part_no, -qty, 'return', invoice_id, auth.uid() from rn_stock_moves where invoice_id = new.id;
    return null;
  end if;
  if (old.status, new.status) not in (('draft', 'issued'), ('ordered', 'signed'))
    -- The goods have left already: a document whose signature was cleared is signed again.
    or exists (select from rn_stock_moves where invoice_id = new.id) then return null; end if;

  select id into place from rn_stock_locations
  where active and case new.status when 'issued' then territory_id = new.territory_id else kind = 'warehouse' and distributor_id = new.distributor_id end;
  perform private.serve_special_orders(new.id);
  -- The store got its special orders from this place, so they are noted as having been here. Goods that were set aside for them elsewhere are free
  -- for anybody now.
  van := case new.status when 'issued' then place end;
  update rn_special_orders set van_id = van, loaded_at = null
  where invoice_id = new.id and place is not null and (van_id is distinct from van or van is null and loaded_at is not null);
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by)
  with moved as (
    select place as lies, product_id, part_no, part, qty from private.given_by(new.id)
    union all
    select coalesce(o.van_id, w.id), p.id, coalesce(p.part_no, o.part_no), part, o.qty
    from rn_special_orders o
    left join rn_stock_locations w on w.distributor_id = o.distributor_id and w.kind = 'warehouse' and w.active
    cross join lateral private.part_of(o.product_id, o.part_no, o.distributor_id) part
    left join rn_products p on p.id::text = part
    left join rn_stock_moves c on c.id = private.count_after(o.fulfilled_at, o.van_id, p.id, o.part_no, o.distributor_id)
    where o.invoice_id = new.id and place is null and (c.qty <= -o.qty) is not true
  )
  select new.distributor_id, lies, product_id, part_no, -qty, case new.kind when 'credit' then 'return' else 'sale' end, new.id, auth.uid()
  from moved
  where lies is not null and qty <> 0 and (new.kind <> 'oem' or private.stock_of(lies, part, new.distributor_id) is not null);
  return null;
end $$;
