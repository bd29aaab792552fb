-- When a transfer between vans is received, the special orders among its goods are on the receiving van from then on, if that van serves their store.
create or replace function private.hand_special_orders_on() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  special record;
begin
  for special in
    select * from private.brought(new.id, array(
      select id from rn_special_orders
      where van_id = new.location_id and invoice_id is null and private.van_of(account_id) = new.counterparty_location_id)) b
    where b.goes > 0
  loop
    perform private.split_special_order(special.id, special.goes);
    update rn_special_orders set van_id = new.counterparty_location_id where id = special.id;
  end loop;
  return null;
end $$;
