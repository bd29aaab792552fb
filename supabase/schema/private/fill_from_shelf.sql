-- Fills approved special orders from the warehouse's free stock, the oldest first, so that nobody has to buy them. An order is filled whole or not at
-- all. Special orders that are on a stock order wait for that one.
create or replace function private.fill_from_shelf(distributor uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  warehouse uuid := (select id from rn_stock_locations where distributor_id = distributor and kind = 'warehouse' and active);
  special rn_special_orders;
begin
  perform private.lock_shelf(distributor);
  for special in
    select * from rn_special_orders
    where distributor_id = distributor and status = 'approved' and stock_order_id is null order by requested_at, id for update
  loop
    continue when special.qty > private.free_stock(warehouse, private.part_of(special.product_id, special.part_no, distributor), distributor);
    -- With this time, a trigger sets the status to `fulfilled` (`private.request_stamp`).
    update rn_special_orders set fulfilled_at = now(), fulfilled_by = auth.uid() where id = special.id;
    perform private.send_special_order(special.id);
  end loop;
end $$;
