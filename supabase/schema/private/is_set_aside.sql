-- Whether the goods of a special order are set aside for its store in the warehouse: they have arrived, were not turned down, and neither a van nor
-- the store has them yet. A delivery stays made (`delivered_at`) when its signature is cleared.
create or replace function private.is_set_aside(special rn_special_orders) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return special.status = 'fulfilled' and special.refused_at is null and special.van_id is null
    and not exists (select from rn_invoices where id = special.invoice_id and (status in ('issued', 'signed') or delivered_at is not null));
end $$;
