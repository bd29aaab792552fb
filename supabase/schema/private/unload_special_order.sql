-- When a line with a special order is deleted from a load, the special order is on no load any more.
create or replace function private.unload_special_order() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_special_orders set loaded_at = null where id = old.special_order_id;
  return null;
end $$;
