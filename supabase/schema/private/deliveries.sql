-- The documents that were sent to the warehouse, with what it and the drivers may read of them. Void ones are left out, and signed ones after a year.
-- `rn_delivery_queue` and `rn_delivery_queue_lines` are made from this view.
-- Each column is named, in place of `*`, so that a new one can be added as the last one, with `create or replace view`.
create or replace view private.deliveries with (security_barrier = true) as
select id, distributor_id, kind, status, doc_date, document_no, customer_no, customer_po, territory_id, ordered_at, pulled_at, pulled_by, pulled_lines,
       warehouse_confirmed_at, delivered_by, bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code,
       ship_to_name, ship_to_address, ship_to_city, ship_to_state, ship_to_postal_code, ship_to_ref, received_by, delivered_at, signed_at, sent_at,
       printed_at, signature, signed_on_paper, tax_amount, rides_on, salesperson, (select private.sees_prices()) as may_see_prices
from rn_invoices
where distributor_id = (select private.my_distributor()) and ordered_at is not null
  and (status = 'ordered' or status = 'signed' and doc_date > current_date - 365)
  and (select private.is_admin() or private.may('deliver') or private.may('pull_orders') or private.may('pull_bulk') or private.may('verify'))
  and ((select private.reach() is distinct from 'stores') or account_id in (select * from private.worked_accounts()));
