-- Trigger for documents that become void or go to a driver: decides anew which of the call's documents bill which special orders. If this one had
-- billed some, a finished call can bill arrived special orders again.
create or replace function private.release_special_orders() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  had_some constant boolean := exists (select from rn_special_orders where invoice_id = new.id);
begin
  perform private.carry_special_orders(new.id);
  if had_some then perform private.reopen(new.visit_id); end if;
  return null;
end $$;
