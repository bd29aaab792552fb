-- The places whose stock this login may look at: those of `private.covered_locations` and, for everybody who works stores or may build stock orders,
-- the warehouse.
create or replace function private.seen_locations() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.covered_locations() || array (
    select l.id from private.me m join rn_stock_locations l on l.distributor_id = m.distributor_id
    where l.kind = 'warehouse' and (m.works or (select rn_can('build_stock_order'))));
end $$;
