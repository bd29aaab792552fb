-- How many units of a part the warehouse or a van has. Null if nobody knows, because the part was never counted or put there. `part`: as
-- `private.part_of` answers it.
create or replace function private.stock_of(place uuid, part text, distributor uuid) returns numeric
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  names constant text[] := private.names_of(part);
begin
  return (select sum(qty) from private.stock
          where location_id = place and name = any (names) and private.part_of(null, part_no, distributor) = part having bool_or(known));
end $$;
