-- The places whose stock this login may change: the vans of its territories and, for admins and warehouse managers, the warehouse.
create or replace function private.covered_locations() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return array (
    select l.id from private.me m join rn_stock_locations l on l.distributor_id = m.distributor_id
    where l.territory_id = any ((select private.worked_territories())::uuid[])
      or l.kind = 'warehouse' and (m.is_admin or m.role = 'warehouse_manager'));
end $$;
