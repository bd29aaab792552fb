-- Whoever filters a view has the filter tried only on rows that the view shows them. Without this, Postgres may try it on other rows first, and an error
-- that it meets there tells what they say.
create or replace view rn_delivery_queue_lines as
select l.invoice_id, l.id, l.sort, l.part_no, l.description, l.qty, l.qty_asked, l.short_note, l.unit,
       case when i.may_see_prices then l.unit_price end as unit_price,
       case when i.may_see_prices then l.unit_incentive end as unit_incentive,
       case when i.may_see_prices then l.amount end as amount, l.serials, l.note
from private.deliveries i
join rn_invoice_lines l on l.invoice_id = i.id;
alter view rn_delivery_queue_lines set (security_barrier = true);

-- Who is signed in may: select
