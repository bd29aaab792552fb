-- When a rep takes over a delivery from the driver, the store's special orders in the warehouse go onto a load ticket for the van.
create or replace function private.load_carried() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.send_special_order(o.id) from rn_special_orders o
  where account_id = new.account_id and status = 'fulfilled' and invoice_id is null and private.is_set_aside(o)
    and not exists (select from rn_special_order_turndowns t where t.special_order_id = o.id and t.status = 'requested');
  return null;
end $$;
