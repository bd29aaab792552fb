-- Sends a special order on its way when somebody marks it filled on the page. If a stock order or the warehouse's shelf fills it,
-- `rn_stock_order_receive` or `private.fill_from_shelf` sends it.
create or replace function private.send_filled() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- Of two special orders that are marked at the same moment, the second one waits here. Otherwise each would get a call or a load ticket of its own.
  perform pg_advisory_xact_lock(hashtextextended('filled ' || new.distributor_id, 0));
  perform private.send_special_order(new.id);
  return null;
end $$;
