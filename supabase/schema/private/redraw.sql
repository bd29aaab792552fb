-- Clears the signature of a delivery for a driver, who may not do that otherwise. This is only for a signature that was sent before and got no
-- answer: the customer has drawn or written it anew since. `ink`: the signature's id. A signature with another id stays.
create or replace function private.redraw(document uuid, ink uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_invoices set signature = null, signed_on_paper = false
  where id = document and ink_id = ink and status = 'ordered' and private.makes_deliveries() and private.may('deliver');
end $$;
