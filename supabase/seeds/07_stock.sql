-- The vans and the warehouse since the first count: what they started with, the weekly loads, what was sold, and what waits to move.

insert into rn_stock_locations (id, distributor_id, territory_id, kind, name)
select seed.id(600 + name::integer), distributor_id, id, 'territory', name from territories where distributor_id = seed.id(1)
union all select seed.id(600), seed.id(1), null, 'warehouse', 'Marsh Supply warehouse';

-- A document takes its goods off the van as it is issued; a credit memo brings them back, and so does a void. The maker's slips and what a
-- driver brings move nothing.
insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by, occurred_at, created_at)
select l.distributor_id, v.id, l.product_id, l.part_no, m.way * l.qty, case when i.kind = 'credit' or m.way = 1 then 'return' else 'sale' end,
       i.id, i.raised_by, m.at, m.at
from seed.clock
join rn_invoices i on i.distributor_id = seed.id(1) and i.status in ('issued', 'signed', 'void') and i.kind <> 'oem' and i.ordered_at is null
  and i.doc_date >= tablets
join rn_stock_locations v using (territory_id)
join rn_invoice_lines l on l.invoice_id = i.id
cross join lateral (values (-1, coalesce(i.delivered_at, i.created_at)), (1, i.voided_at)) m (way, at)
where m.at is not null;

-- Every Monday a van takes on what the week needs beyond the cases that earlier loads have opened.
create table seed.load as
with sold as (
  select v.territory_id, v.id as van, m.product_id, i.week_ending as week, -sum(m.qty) as qty
  from rn_stock_moves m join rn_stock_locations v on v.id = m.location_id join rn_invoices i on i.id = m.invoice_id
  where m.distributor_id = seed.id(1) and m.reason = 'sale' group by 1, 2, 3, 4
), summed as (
  select *, sum(qty) over so_far as gone, avg(qty) over (partition by van, product_id) as usual
  from sold window so_far as (partition by van, product_id order by week)
)
select van, territory_id, product_id, part_no, s.week, lot, lot * ceil(usual / lot) as par,
       lot * (ceil(gone / lot) - ceil((gone - qty) / lot)) as qty,
       seed.at(s.week - 4, '07:30') as at, seed.id('load ' || van || s.week) as doc, (s.week - tablets) / 21 as period,
       p.kind = 'product' and not special_order as carried
from seed.clock, summed s
join rn_products p on p.id = s.product_id
cross join lateral (select coalesce(p.case_qty, 1) as lot) l;

-- What a full van carries. At the first count a quarter of it was there; the warehouse held three weeks of loads, a case to spare, and machines.
insert into rn_van_par (distributor_id, location_id, part_no, par, updated_by, updated_at)
select distinct seed.id(1), van, part_no, par, seed.id(201), seed.at(tablets, '06:30') from seed.clock, seed.load where carried;

create table seed.opening as
select distinct van as location, product_id, part_no, ceil(par / 4) as qty from seed.load where carried
union all
select seed.id(600), product_id, part_no, max(qty) + max(lot)
from (select product_id, part_no, lot, sum(qty) as qty from seed.load group by product_id, part_no, lot, period) l group by product_id, part_no
union all
select seed.id(600), id, part_no, 6 from rn_products where distributor_id = seed.id(1) and kind = 'equipment';

insert into rn_stock_docs (id, distributor_id, location_id, kind, status, doc_date, notes, created_by, created_at, posted_at)
select seed.id('count ' || location), seed.id(1), location, 'count', 'posted', tablets, format('%s counted, %1$s adjusted', count(*)), seed.id(201),
       seed.at(tablets, '06:30'), seed.at(tablets, '06:30')
from seed.clock, seed.opening group by location, tablets;
insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, counted, expected, created_by, occurred_at,
  created_at)
select seed.id(1), o.location, o.product_id, o.part_no, o.qty, 'count', d.id, o.qty, 0, d.created_by, d.posted_at, d.posted_at
from seed.opening o join rn_stock_docs d on d.id = seed.id('count ' || o.location);

-- The loads: asked for by the rep, pulled by Gil, checked by Hal, and with that on the van and off the warehouse's shelf.
delete from seed.load where qty = 0;
insert into rn_stock_docs (id, distributor_id, location_id, counterparty_location_id, kind, status, doc_date, notes, created_by, created_at,
  posted_at, pulled_by, pulled_at, verified_by, verified_at)
select l.doc, seed.id(1), l.van, seed.id(600), 'load', 'posted', l.week - 4, count(*) || ' lines requested', r.id, l.at - interval '3 days', l.at,
       seed.id(206), l.at - interval '40 minutes', seed.id(207), l.at
from seed.load l join seed.rep r on seed.id(100 + r.territory) = l.territory_id
group by l.doc, l.van, l.week, l.at, r.id;
insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, qty_received, sort, created_at)
select seed.id(1), doc, product_id, part_no, qty, qty, row_number() over (partition by doc order by part_no) - 1, at - interval '3 days'
from seed.load;
insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by, occurred_at, created_at)
select seed.id(1), e.location, l.product_id, l.part_no, e.way * l.qty, 'load', l.doc, seed.id(207), l.at, l.at
from seed.load l cross join lateral (values (l.van, 1), (seed.id(600), -1)) e (location, way);

-- Every three weeks the supplier makes up for what went out. The last order, placed two days ago, is still on its way.
create table seed.purchase as
select seed.id('order ' || period) as doc, seed.at(tablets + 21 * period + 18, '13:20') as arrived, product_id, part_no, sum(qty) as qty
from seed.clock, seed.load where period < 3 group by period, tablets, product_id, part_no
union all
select seed.id(610), null, product_id, part_no, max(lot) * ceil(sum(qty) / max(lot) / 2)
from seed.load where period = 2 group by product_id, part_no having sum(qty) > 2 * max(lot);

insert into rn_stock_docs (id, distributor_id, location_id, kind, status, doc_date, notes, created_by, created_at, posted_at)
select distinct doc, seed.id(1), seed.id(600), 'order', case when arrived is null then 'draft' else 'posted' end, day,
       to_char(day, '"Placed "FMMM/FMDD/YYYY" at Normal padding"'), seed.id(206), seed.at(day, '11:05'), arrived
from seed.purchase cross join lateral (select coalesce((arrived - interval '4 days')::date, seed.day(2)) as day) p;
insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, qty_received, sort)
select seed.id(1), doc, product_id, part_no, qty, case when arrived is not null then qty end,
       row_number() over (partition by doc order by part_no) - 1
from seed.purchase;
insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by, occurred_at, created_at)
select seed.id(1), seed.id(600), product_id, part_no, qty, 'purchase', doc, seed.id(206), arrived, arrived
from seed.purchase where arrived is not null;

-- Tickets that wait: Rae's is not pulled yet, Ned's wants a second pair of eyes, and Liv would rather have hers thrown away.
create table seed.ticket as
select seed.id(620 + n) as id, n > 1 as pulled, n = 3 as unwanted, territory, seed.at(seed.day(1), '15:10') as at,
       rn_suggest_load(seed.id(100 + territory), today, 7, 1) as lines
from seed.clock, (values (1, 12), (2, 5), (3, 32)) t (n, territory);
insert into rn_stock_docs (id, distributor_id, location_id, counterparty_location_id, kind, status, doc_date, notes, created_by, created_at,
  pulled_by, pulled_at, discard_requested_by, discard_requested_at, discard_requested_by_name)
select t.id, seed.id(1), seed.id(600 + territory), seed.id(600), 'load', 'draft', seed.day(1), jsonb_array_length(lines) || ' lines requested',
       r.id, at,
       case when pulled then seed.id(206) end, case when pulled then at + interval '1 hour' end,
       case when unwanted then r.id end, case when unwanted then at + interval '2 hours' end, case when unwanted then r.name end
from seed.ticket t join seed.rep r using (territory);
insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, qty_received, sort, created_at)
select seed.id(1), t.id, p.id, p.part_no, l.qty, case when pulled then l.qty end, l.place - 1, at
from seed.ticket t
cross join lateral (select line ->> 'part_no' as part_no, (line ->> 'load_qty')::numeric as qty, place
                    from jsonb_array_elements(lines) with ordinality e (line, place)) l
join rn_products p on p.distributor_id = seed.id(1) and p.part_no = l.part_no;

-- What Rae's stores have ordered for delivery goes out with her load.
update rn_invoices set rides_on = seed.id(621) where status = 'ordered' and territory_id = seed.id(112);

-- Ned has sent Rae two cans, which she still has to sign for; an earlier transfer went through, and one was declined.
insert into rn_stock_docs (id, distributor_id, location_id, counterparty_location_id, kind, status, doc_date, notes, created_by, created_at,
  posted_at, sent_at, sent_by, received_at, received_by)
select seed.id(630 + n), seed.id(1), seed.id(605), seed.id(612), 'transfer', status, day, '1 line, 2 units to 12', seed.id(209), sent, signed,
       sent, seed.id(209), signed, case when signed is not null then seed.id(203) end
from (values (1, 'draft', 1), (2, 'posted', 14), (3, 'void', 23)) t (n, status, back)
cross join lateral seed.day(back) day
cross join lateral (select seed.at(day, '16:00') as sent, case status when 'posted' then seed.at(day + 1, '08:00') end as signed) s;
insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested)
select seed.id(1), seed.id(630 + n), seed.id('product B7'), 'B7', 2 from generate_series(1, 3) n;
insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by, occurred_at, created_at)
select d.distributor_id, e.van, seed.id('product B7'), 'B7', e.qty, 'transfer', d.id, d.received_by, d.posted_at, d.posted_at
from rn_stock_docs d cross join lateral (values (d.location_id, -2), (d.counterparty_location_id, 2)) e (van, qty)
where d.id = seed.id(632);

-- The distributor wants this van counted.
insert into rn_territory_counts (territory_id, distributor_id, opened_at) values (seed.id(132), seed.id(1), seed.ago(3));
