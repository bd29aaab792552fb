-- Money that was taken on paper that is void by now waits for the store's next invoice, until somebody says that it was not kept.
create or replace view rn_waiting_money with (security_invoker = true) as
select p.*, i.document_no from rn_payments p join rn_invoices i on i.id = p.invoice_id
where i.status = 'void' and not exists (select from rn_payments where returns = p.id);
