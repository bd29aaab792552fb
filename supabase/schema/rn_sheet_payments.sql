-- Payments with the document that they were made on: one check may settle those of several periods.
create or replace view rn_sheet_payments with (security_invoker = true) as
select p.*, i.document_no, p.invoice_id is not null and i.id is null as is_gone from rn_payments p left join rn_invoices i on i.id = p.invoice_id;
