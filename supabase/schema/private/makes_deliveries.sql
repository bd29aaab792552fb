-- Whether the login is a warehouse manager's or a driver's, and may pull or deliver. Such a login has no stores of its own. It reaches all documents
-- that were sent to the warehouse.
create or replace function private.makes_deliveries() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.my_role() in ('warehouse_manager', 'driver') and (private.may('deliver') or private.may('pull_orders'));
end $$;
