-- Adds a special order that has arrived on a van, without a load ticket, to the van's stock. This movement is a 'return', because that doesn't tell
-- how much of the part the van has (`private.tells_stock`). Parts that the manufacturer bills are only added if the van's stock of them is known.
create or replace function private.put_on_van(special rn_special_orders) returns void language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, note, created_by, occurred_at)
  select special.distributor_id, special.van_id, p.id, coalesce(p.part_no, special.part_no), special.qty, 'return',
    'Special order for ' || special.account_name, auth.uid(), special.fulfilled_at
  from private.part_of(special.product_id, special.part_no, special.distributor_id) part left join rn_products p on p.id::text = part
  where coalesce(p.oem, '') = '' or private.stock_of(special.van_id, part, special.distributor_id) is not null;
end $$;
