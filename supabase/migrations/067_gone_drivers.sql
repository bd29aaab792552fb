-- The documents that were sent to the warehouse, as it and the drivers see them: open ones, and signed ones of the last year. The people who pulled
-- and delivered them are named also after their logins were deleted.
-- Add a new column as the last one, with `create or replace view`: if this view is dropped and made again, everybody who is signed in can write to
-- it.
create or replace view rn_delivery_queue as
select i.id, i.distributor_id, i.kind, i.status, i.doc_date, i.document_no, i.customer_no, i.customer_po, i.territory_id, i.ordered_at,
       i.pulled_at, i.pulled_by,
       coalesce((select name from profiles where id = i.pulled_by),
                (select name from private.gone_logins where id = i.pulled_by)) as pulled_by_name,
       i.warehouse_confirmed_at, i.delivered_by,
       coalesce((select name from profiles where id = i.delivered_by),
                (select name from private.gone_logins where id = i.delivered_by)) as delivered_by_name,
       i.bill_to_name, i.bill_to_address, i.bill_to_city, i.bill_to_state, i.bill_to_postal_code,
       i.ship_to_name, i.ship_to_address, i.ship_to_city, i.ship_to_state, i.ship_to_postal_code, i.ship_to_ref,
       i.received_by, i.delivered_at, i.signed_at, i.sent_at, i.printed_at,
       i.signature is not null or i.signed_on_paper as signed, i.signed_on_paper,
       (select count(*) from rn_invoice_lines where invoice_id = i.id) as line_count,
       case when i.may_see_prices and i.kind <> 'oem' then i.tax_amount end as tax_amount,
       case when i.may_see_prices and i.kind <> 'oem' then (select sum(amount) from rn_invoice_lines where invoice_id = i.id) end as order_total,
       i.may_see_prices, i.rides_on, i.salesperson, i.signature, (select private.mark(d) from rn_invoices d where d.id = i.id) as mark, i.pulled_lines
from private.deliveries i;
