-- Only for pages that were opened on 1.0.0 and not loaded again since.
create or replace view rn_sheet_lines with (security_invoker = true) as
select l.id, invoice_id, d.account_id, week_ending, part_no, description, product_id, qty * times as qty, net_amount * times as net_amount,
       incentive_amount * times as incentive_amount, amount * times as amount
from rn_sheet_documents d join rn_invoice_lines l on l.invoice_id = d.id;
