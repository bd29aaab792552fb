-- Trigger for movements of stock: notes when the goods changed places (`occurred_at`). Counts and other movements at a place wait for each other.
create or replace function private.stamp_stock_move() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if new.reason = 'count' then
    perform private.hold_location(new.location_id);
  else
    -- Waits for a count that is being posted here, so that this movement comes after it.
    perform from rn_stock_locations where id = new.location_id for key share;
  end if;
  new.occurred_at := least(private.happened_at(new), clock_timestamp());
  new.created_at := now();
  if new.equipment_id is not null then
    -- `created_at` tells the order of a machine's movements. So a later one gets a later time, even if its transaction began earlier, or the clock
    -- was set back.
    new.created_at := greatest(now(), (select max(created_at) + interval '1 microsecond' from rn_stock_moves where equipment_id = new.equipment_id));
  end if;
  return new;
end $$;
