-- Drivers take no ink off. Only what a customer has drawn or written anew, for want of an answer, takes the place of the same signature.
create or replace function private.redraw(document uuid, ink uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_invoices set signature = null, signed_on_paper = false
  where id = document and ink_id = ink and status = 'ordered' and private.makes_deliveries() and private.may('deliver');
end $$;
