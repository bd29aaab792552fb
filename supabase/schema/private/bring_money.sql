-- With its ink an invoice gets the money that waits, the oldest first, until it is paid. Each payment stays what it was: its day, its week, its
-- amount. Drivers have invoices signed, too, and read no payments.
create or replace function private.bring_money(document rn_invoices) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  waiting uuid;
begin
  if not exists (select from rn_waiting_money where account_id = document.account_id) then return; end if;
  perform private.await_money(document.account_id);
  for waiting in select id from rn_waiting_money where account_id = document.account_id order by created_at, id loop
    exit when (select coalesce(sum(amount), 0) from rn_payments where invoice_id = document.id)
      >= (select coalesce(sum(amount), 0) from rn_invoice_lines where invoice_id = document.id) + coalesce(document.tax_amount, 0);
    update rn_payments set invoice_id = document.id, moved_from = invoice_id where id = waiting;
  end loop;
end $$;
