-- Books pulled goods back into the warehouse: all of a delivery that isn't made, or what the store didn't take of one that is signed. That is only
-- needed if somebody has counted the part since the pull: otherwise these goods are still in the warehouse's books.
create or replace function private.bring_delivery_back() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, note, created_by)
  select old.distributor_id, w.id, l.product_id, l.part_no, g.qty, 'return', 'Back from a delivery that was not made', auth.uid()
  from rn_stock_locations w cross join lateral private.given_by(old.id) l
  cross join lateral (select case new.status when 'signed' then l.back else l.qty + l.back end as qty) g
  where w.distributor_id = old.distributor_id and w.kind = 'warehouse' and w.active
    and g.qty > 0 and private.count_after(old.pulled_at, w.id, l.product_id, l.part_no, old.distributor_id) is not null;
  -- The pull was taken back. The next one packs another box, of which nothing comes back yet.
  if new.pulled_at is null then update rn_invoice_lines set qty_back = null where invoice_id = old.id and qty_back is not null; end if;
  return null;
end $$;
