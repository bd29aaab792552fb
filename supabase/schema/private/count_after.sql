-- The first count of a part at a place after this moment: the id of its movement.
create or replace function private.count_after(moment timestamptz, place uuid, product uuid, written text, distributor uuid) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  part text;
  names text[];
begin
  if not exists (select from rn_stock_moves where location_id = place and reason = 'count' and occurred_at > moment) then return null; end if;
  part := private.part_of(product, written, distributor);
  names := private.names_of(part);
  return (
    select id from rn_stock_moves
    where location_id = place and reason = 'count' and occurred_at > moment and counted is not null
      and (product_id is not null or private.part_name(null, part_no) = any (names))
      and private.part_of(product_id, part_no, distributor_id) = part
    order by occurred_at, id limit 1);
end $$;
