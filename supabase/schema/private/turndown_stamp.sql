-- Trigger for new requests to turn down a special order: refuses one if the goods have not arrived, and notes the order's store, part and quantity.
create or replace function private.turndown_stamp() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
declare
  turned_down rn_special_orders;
begin
  select * into turned_down from rn_special_orders where id = new.special_order_id;
  -- A turn-down that is on file already is left to the primary key, whose error tells the page that its first try was saved.
  perform private.check(turned_down.status = 'fulfilled' and turned_down.refused_at is null
    or exists (select from rn_special_order_turndowns where id = new.id),
    'This special order has not arrived, so there is nothing to turn down.');
  new.account_id := turned_down.account_id;
  new.part_no := turned_down.part_no;
  new.qty := turned_down.qty;
  -- If the distributor leaves this decision to the rep, the turn-down is approved at once.
  if exists (select from rn_distributor_settings where distributor_id = new.distributor_id and special_order_turn_down = 'rep') then
    new.approved_at := now();
  end if;
  return new;
end $$;
