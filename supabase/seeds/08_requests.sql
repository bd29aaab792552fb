-- What waits for a decision, two or three of each kind, and a few that were decided. Days are counted back from today.

-- Special orders, from the request to the store's own document. 610 is the order on its way, 621 Rae's ticket for the next load.
create table seed.special (n integer, store integer, part_no text, qty numeric, asked integer, status text, note text);
insert into seed.special values
  (1, 306, 'X-130', 1, 1, 'requested', 'Wants it this month'), (2, 321, 'X-120', 2, 3, 'requested', null),
  (3, 338, 'X-160', 1, 4, 'requested', 'For the machine by the alignment rack'), (4, 309, 'X-110', 1, 9, 'ordered', null),
  (5, 340, 'X-140', 1, 11, 'ordered', null), (6, 345, 'X-130', 2, 2, 'approved', null), (7, 302, 'X-120', 1, 20, 'loaded', null),
  (8, 308, 'X-110', 1, 24, 'arrived', null), (9, 328, 'X-130', 1, 26, 'arrived', null), (10, 333, 'X-140', 1, 30, 'declined', null),
  (11, 310, 'X-120', 1, 60, 'delivered', null), (12, 325, 'X-110', 1, 60, 'delivered', null);
insert into rn_special_orders (id, distributor_id, account_id, product_id, part_no, description, qty, needed_by, note, requested_by, raised_by,
  requested_at, approved_at, approved_by, declined_at, declined_by, decline_reason, stock_order_id, fulfilled_at, fulfilled_by, loaded_at,
  visit_id, invoice_id, invoiced_at, updated_at)
select seed.id(700 + s.n), seed.id(1), a.id, p.id, p.part_no, p.description, s.qty, today + 10 - asked, s.note, r.id, r.id, seed.ago(asked),
       case when yes then seed.ago(asked - 1) end, case when yes then seed.id(201) end, case when no then seed.ago(asked - 1) end,
       case when no then seed.id(201) end, case when no then 'They bought one in spring; see if it turns up.' end,
       case when s.status = 'ordered' then seed.id(610) end, case when here then seed.ago(asked - 8) end, case when here then seed.id(206) end,
       case when s.status in ('loaded', 'delivered') then seed.ago(asked - 9) end, i.visit_id, i.id, i.delivered_at, seed.ago(greatest(asked - 8, 1))
from seed.clock, seed.special s
join accounts a on a.id = seed.id(s.store)
join seed.rep r on seed.id(100 + r.territory) = a.territory_id
join rn_products p on p.distributor_id = seed.id(1) and p.part_no = s.part_no
cross join lateral (select s.status = 'declined' as no, s.status not in ('requested', 'declined') as yes,
                           s.status in ('loaded', 'arrived', 'delivered') as here) w
left join lateral (select i.* from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
                   where i.account_id = a.id and l.product_id = p.id and i.status = 'signed' and s.status = 'delivered') i on true;
insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, sort, note, special_order_id, added_at)
select distributor_id, seed.id(621), product_id, part_no, qty, 900, 'Special order for ' || account_name, id, loaded_at
from rn_special_orders where id = seed.id(707);
insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, sort)
select distributor_id, stock_order_id, product_id, part_no, qty, 900 + row_number() over (order by part_no)
from rn_special_orders where stock_order_id = seed.id(610);

insert into rn_special_order_turndowns (id, distributor_id, special_order_id, requested_by, raised_by, reason, requested_at)
select seed.id(710 + t.n), distributor_id, id, requested_by, requested_by, reason, seed.ago(t.n)
from rn_special_orders join (values (1, 708, 'Took one from another supplier'), (2, 709, 'The owner changed his mind')) t (n, special, reason)
  on id = seed.id(special);

insert into rn_time_off (id, distributor_id, territory_id, from_date, to_date, reason, requested_by, raised_by, requested_at, approved_at,
  approved_by, declined_at, declined_by, decline_reason, updated_at)
select seed.id(720 + t.n), seed.id(1), seed.id(100 + t.territory), seed.day(t.first), seed.day(t.last), t.reason, r.id, r.id, seed.ago(asked),
       case when became = 'approved' then seed.ago(asked - 1) end, case when became = 'approved' then seed.id(202) end,
       case when became = 'declined' then seed.ago(asked - 1) end, case when became = 'declined' then seed.id(201) end,
       case when became = 'declined' then 'Two vans are off that week already.' end, seed.ago(asked - 1)
from (values (1, 12, -14, -15, 'Family visit', 2, null), (2, 5, -21, -21, null, 1, null), (3, 1, -9, -11, 'Out of town', 12, 'approved'),
             (4, 12, 33, 32, 'Dentist', 50, 'approved'), (5, 32, -24, -28, 'Vacation', 6, 'declined'))
  t (n, territory, first, last, reason, asked, became)
join seed.rep r using (territory);

-- Incentives, terms and token values that a rep may not change alone.
insert into rn_spiff_changes (id, distributor_id, account_id, account_product_id, part_no, new_advisor, new_tech, note, requested_by, raised_by,
  requested_at, approved_at, approved_by, declined_at, declined_by, decline_reason, updated_at)
select seed.id(730 + c.n), l.distributor_id, l.account_id, l.id, l.part_no, l.advisor_incentive + 0.5, l.tech_incentive, c.note, r.id, r.id,
       seed.ago(asked),
       case when became = 'approved' then seed.ago(asked - 1) end, case when became = 'approved' then seed.id(201) end,
       case when became = 'declined' then seed.ago(asked - 1) end, case when became = 'declined' then seed.id(201) end,
       case when became = 'declined' then 'Let us see a quarter at the present rate first.' end, seed.ago(asked - 1)
from (values (1, 304, 1, 1, 'They asked for a push on fuel service', null), (2, 321, 1, 2, null, null), (3, 338, 2, 5, 'Ned promised it', null),
             (4, 309, 1, 31, null, 'approved'), (5, 325, 2, 36, null, 'declined')) c (n, store, nth, asked, note, became)
cross join lateral (select * from rn_account_products where account_id = seed.id(c.store) and advisor_incentive > 0
                    order by sort offset c.nth limit 1) l
join seed.store s on s.n = c.store
join seed.rep r using (territory);

insert into rn_term_changes (id, distributor_id, account_id, new_terms, note, requested_by, raised_by, requested_at)
select seed.id(740 + t.n), seed.id(1), seed.id(store), 'Net 30', note, r.id, r.id, seed.ago(asked)
from (values (1, 308, 'Has paid on the day for two years', 2), (2, 341, null, 6)) t (n, store, note, asked)
join seed.store s on s.n = store join seed.rep r using (territory);

insert into rn_token_changes (id, distributor_id, account_id, colour, new_value, note, requested_by, raised_by, requested_at)
select seed.id(750 + t.n), seed.id(1), seed.id(store), colour, worth, note, r.id, r.id, seed.ago(asked)
from (values (1, 309, 'black', 0.60, null, 3), (2, 350, 'orange', 0.35, 'Six technicians, all on fluids', 7), (3, 301, 'black', 0.75, null, 72))
  t (n, store, colour, worth, note, asked)
join seed.store s on s.n = store join seed.rep r using (territory);
-- The store's own value comes with the approval.
update rn_token_changes set approved_at = seed.ago(71), approved_by = seed.id(201) where id = seed.id(753);

-- New stores, and logins for people at stores.
insert into rn_account_requests (id, distributor_id, territory_id, name, settings, contacts, note, requested_by, raised_by, requested_at, declined_at,
  declined_by, decline_reason, updated_at)
select seed.id(760 + q.n), seed.id(1), seed.id(100 + territory), q.name,
       jsonb_build_object('address', address, 'city', city, 'state', c.state, 'postal_code', c.postal_code, 'terms', terms),
       jsonb_build_array(jsonb_build_object('role_label', 'Owner', 'name', owner, 'email', replace(lower(owner), ' ', '.') || '@example.com')),
       note, r.id, r.id, seed.ago(asked), case when no is not null then seed.ago(asked - 1) end, case when no is not null then seed.id(201) end, no,
       seed.ago(asked - 1)
from (values
  (1, 12, 'Ridgepole Auto', '655 S Orchard Ave', 'Spanish Fork', 'Net 30', 'Lorna Teague', 'Three bays, wants fluids and wipers', 1, null),
  (2, 5, 'Saddle Horn Tire', '1210 W Depot Rd', 'Layton', 'Check', 'Burt Wexler', null, 4, null),
  (3, 12, 'Plover Body Shop', '88 Industrial Way', 'Provo', 'Net 30', 'Nell Amory', null, 16, 'Body work only: nothing of ours sells there.'))
  q (n, territory, name, address, city, terms, owner, note, asked, no)
join seed.city c using (city) join seed.rep r using (territory);

insert into rn_login_requests (id, distributor_id, account_id, name, email, role, note, requested_by, raised_by, requested_at)
select seed.id(770 + q.n), seed.id(1), seed.id(q.store), w.name, replace(lower(w.name), ' ', '.') || '@example.com', w.kind, q.note, r.id, r.id,
       seed.ago(q.asked)
from (values (1, 304, 'advisor', null, 2), (2, 338, 'parts', 'Runs the parts counter on Saturdays', 5)) q (n, store, kind, note, asked)
join seed.worker w on w.store = q.store and w.kind = q.kind and w.nth = 1
join seed.store s on s.n = q.store join seed.rep r using (territory);
