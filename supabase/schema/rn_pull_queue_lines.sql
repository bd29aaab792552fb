create or replace view rn_pull_queue_lines as
select l.id, l.stock_doc_id, l.sort, coalesce(p.part_no, l.part_no) as part_no,
       coalesce(nullif(btrim(p.bill_no), ''), p.part_no, l.part_no) as bill_no, p.description, p.case_qty, l.qty_requested, l.qty_received
from private.loads_to_pull d
join rn_stock_doc_lines l on l.stock_doc_id = d.id
left join rn_products p on p.id = l.product_id;
alter view rn_pull_queue_lines set (security_barrier = true);

-- Who is signed in may: select
