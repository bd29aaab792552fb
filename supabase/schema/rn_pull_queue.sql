create or replace view rn_pull_queue as
select d.id, d.distributor_id, d.doc_date, v.name as location_name, v.territory_id,
       (select count(*) from rn_stock_doc_lines where stock_doc_id = d.id) as line_count,
       (select coalesce(sum(qty_requested), 0) from rn_stock_doc_lines where stock_doc_id = d.id) as units_requested,
       d.status, d.notes, d.pulled_at, d.pulled_by, d.verified_at
from private.loads_to_pull d
join rn_stock_locations v on v.id = d.location_id;
alter view rn_pull_queue set (security_barrier = true);

-- Who is signed in may: select
