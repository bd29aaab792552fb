-- Documents with their sums. `account_name` and `territory_id` are the store's present ones, and may have been others when the document was made.
create or replace view rn_invoice_summary with (security_invoker = true) as
select i.id, i.distributor_id, i.account_id, coalesce((select a.territory_id from accounts a where a.id = i.account_id), i.territory_id) as territory_id,
  i.visit_id, i.raised_by, i.kind, i.status, i.document_no, i.doc_date, i.week_ending,
  i.customer_no, i.salesperson, i.bill_to_name, i.bill_to_address, i.bill_to_city, i.bill_to_state, i.bill_to_postal_code,
  i.ship_to_name, i.ship_to_address, i.ship_to_city, i.ship_to_state, i.ship_to_postal_code, i.ship_to_ref, i.customer_po, i.notes, i.tax_amount,
  i.signature, i.signed_on_paper, i.signed_at, i.received_by, i.signature_cleared_at, i.signature_cleared_by, i.signature_clears,
  i.ordered_at, i.pulled_by, i.pulled_at, i.warehouse_confirmed_at, i.delivered_at, i.delivered_by, i.printed_at, i.sent_at, i.voided_at,
  i.is_test, i.created_at,
  (select a.name from accounts a where a.id = i.account_id) as account_name,
  case when i.kind <> 'oem' then t.amount end as invoice_total, case when i.kind <> 'oem' then t.amount end as billed_total,
  case when i.kind <> 'oem' then t.net_amount end as cost_total, t.incentive_amount as incentive_total,
  t.qty as units, coalesce(t.lines, 0) as line_count, coalesce(t.unpriced, 0) as unpriced_lines
from rn_invoices i
left join rn_invoice_totals t on t.invoice_id = i.id;
