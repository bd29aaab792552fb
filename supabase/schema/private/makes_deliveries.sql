-- Warehouse people and drivers work no store; what was sent to the warehouse is theirs to pull and to deliver.
create or replace function private.makes_deliveries() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.my_role() in ('warehouse_manager', 'driver') and (private.may('deliver') or private.may('pull_orders'));
end $$;
