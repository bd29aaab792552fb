create or replace function private.stamp_invoice_line() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.account_id := (select account_id from rn_invoices where id = new.invoice_id);
  return new;
end $$;
