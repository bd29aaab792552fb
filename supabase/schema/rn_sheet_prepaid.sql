-- Payments that were made in an earlier week than the one on whose check-in sheet their document stands (`sheet_week`). Only for pages that were
-- opened on 1.0.0 and not loaded again since.
create or replace view rn_sheet_prepaid with (security_invoker = true) as
select p.*, d.week_ending as sheet_week from rn_sheet_documents d join rn_payments p on p.invoice_id = d.id where p.week_ending < d.week_ending;
