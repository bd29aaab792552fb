-- Trigger that decides anew which special orders a document bills when its lines change (`private.carry_special_orders`).
create or replace function private.carry_on_lines() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if tg_op = 'UPDATE' then
    perform private.carry_special_orders(new.invoice_id);
  else
    perform private.carry_special_orders(invoice_id) from (select distinct invoice_id from written) w;
  end if;
  return null;
end $$;
