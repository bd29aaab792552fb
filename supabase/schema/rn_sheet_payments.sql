-- Payments, each with the number of its document. A sheet may not have that document, because one check can pay for documents of several pay periods.
-- `is_gone`: the document was deleted.
create or replace view rn_sheet_payments with (security_invoker = true) as
select p.*, i.document_no, p.invoice_id is not null and i.id is null as is_gone from rn_payments p left join rn_invoices i on i.id = p.invoice_id;
