-- What a place holds of a part; null where it doesn't have it on its books.
create or replace function private.stock_of(place uuid, part text, distributor uuid) returns numeric
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  names constant text[] := private.names_of(part);
begin
  return (select sum(qty) from private.stock
          where location_id = place and name = any (names) and private.part_of(null, part_no, distributor) = part having bool_or(known));
end $$;
