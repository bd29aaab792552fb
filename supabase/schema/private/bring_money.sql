-- Pays an invoice that was just signed with money that waits: payments on documents of the store that are void now. The oldest goes first, until the
-- invoice is paid. Each payment keeps its day, its week and its amount. `security definer`: drivers have invoices signed, too, but may not read
-- payments.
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
