-- Trigger that moves the planned calls of a store, from today's on, to its new territory. While a store is on no territory, its calls stay with the
-- last one, and move when it gets a new one.
create or replace function private.move_planned_calls() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_planned_calls set territory_id = new.territory_id
  where account_id = new.id and planned_on >= private.today(new.distributor_id);
  return null;
end $$;
