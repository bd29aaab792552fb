-- Whether a machine has moved after this moment. Only its last movement can be deleted: a machine leaves and comes back in turns, and without a
-- movement in between it could come back twice.
create or replace function private.has_moved_since(machine uuid, moment timestamptz) returns boolean
language sql stable security definer set search_path = public, pg_temp as $$
  select exists (select from rn_stock_moves where equipment_id = machine and created_at > moment) $$;
