-- The parts on the shelves that a place serves, for its count sheet. The warehouse serves all stores. Only part numbers and names are answered,
-- because the person who counts may not be allowed to see the rest of a shelf.
create or replace function rn_shelf_parts(p_location uuid) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform private.check(p_location = any (private.covered_locations()), 'This stock location is outside your reach.');
  return (
    select coalesce(jsonb_agg(s), '[]') from (
      select p.part_no, min(nullif(btrim(p.service_label), '')) as service_label
      from rn_stock_locations l
      join accounts a on a.distributor_id = l.distributor_id and (l.kind = 'warehouse' or a.territory_id = l.territory_id)
      join rn_account_products p on p.account_id = a.id and p.active
      where l.id = p_location group by p.part_no) s);
end $$;
