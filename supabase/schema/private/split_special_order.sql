-- Splits a special order of which only some units go on, for instance onto a van. The order keeps the `goes` units that do. The rest becomes an order
-- of its own: approved like the first and lying in the same place, but on no load ticket and no document. Answers the new order's id, or null if
-- there is no rest.
create or replace function private.split_special_order(special uuid, goes numeric) returns uuid
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  rest uuid;
begin
  insert into rn_special_orders
  select (jsonb_populate_record(o, jsonb_build_object('id', gen_random_uuid(), 'qty', o.qty - goes,
    'loaded_at', null, 'invoice_id', null, 'invoiced_at', null))).*
  from rn_special_orders o where id = special and qty > goes
  returning id into rest;
  update rn_special_orders set qty = goes where id = special and qty > goes;
  return rest;
end $$;
