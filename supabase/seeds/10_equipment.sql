-- Machines at the stores, and their paper.

insert into rn_equipment_terms (id, distributor_id, jurisdiction, code, title, body, updated_at)
select seed.id('terms ' || state), seed.id(1), state, 'EQ-' || state, 'Equipment loan agreement', concat_ws(E'\n\n',
  'The equipment listed above remains the property of Marsh Supply Company. It is lent free of charge for as long as the customer buys the '
  'fluids and chemicals used in it from Marsh Supply.',
  'The customer keeps the equipment clean and in working order, uses it on its own premises only, and answers for loss and for damage beyond '
  'ordinary wear.',
  'Either side may end the loan with thirty days'' notice. The equipment is then collected, with all its fittings, during business hours.',
  'This agreement is governed by the laws of ' || name || '.'), seed.ago(300)
-- Nobody has written Wyoming's yet.
from (values ('UT', 'Utah'), ('CO', 'Colorado'), ('ID', 'Idaho')) t (state, name);

-- `placed` and `back` are so many weekdays ago. Machines without an agreement came in with the old equipment workbook; without a `condition`
-- one came back, but nobody made out a receipt.
create table seed.machine (n integer, store integer, part_no text, placed integer, agreement text, back integer, condition text);
insert into seed.machine values
  (1, 304, 'M-BF1', 40, 'signed', null, null), (2, 304, 'M-CX2', 40, 'signed', null, null), (3, 321, 'M-TX4', 25, 'signed', null, null),
  (4, 338, 'M-BF1', 6, 'issued', null, null), (5, 352, 'M-CX2', 2, 'draft', null, null), (6, 301, 'M-FR3', 410, null, null, null),
  (7, 303, 'M-TX4', 780, null, null, null), (8, 307, 'M-TX4', 655, null, null, null), (9, 307, 'M-CX2', 655, null, null, null),
  (10, 307, 'M-PS1', 240, null, null, null), (11, 309, 'M-TX4', 900, null, null, null), (12, 309, 'M-BF1', 520, null, null, null),
  (13, 309, 'M-PS1', 900, null, 4, 'good'), (14, 310, 'M-CX2', 330, null, null, null), (15, 313, 'M-BF1', 505, null, null, null),
  (16, 317, 'M-TX4', 710, null, null, null), (17, 322, 'M-TX4', 460, null, null, null), (18, 325, 'M-TX4', 880, null, null, null),
  (19, 325, 'M-CX2', 880, null, 18, 'good'), (20, 325, 'M-FR3', 300, null, null, null), (21, 332, 'M-PS1', 615, null, null, null),
  (22, 338, 'M-TX4', 830, null, null, null), (23, 339, 'M-CX2', 390, null, null, null), (24, 340, 'M-TX4', 745, null, null, null),
  (25, 345, 'M-BF1', 280, null, null, null), (26, 350, 'M-TX4', 690, null, null, null), (27, 350, 'M-BF1', 350, null, null, null),
  (28, 353, 'M-FR3', 570, null, null, null), (31, 309, 'M-CX2', 610, null, 4, 'needs_work'), (32, 325, 'M-PS1', 450, null, 18, 'unusable'),
  (33, 322, 'M-CX2', 370, null, 9, null), (34, 350, 'M-CX2', 12, 'paper', null, null), (35, 340, 'M-BF1', 15, 'cleared', null, null);

-- Who the paper is with, and the hand that signs it.
create table seed.party as
select s.n as store, a.id, a.name, t.address, t.city, t.state, t.postal_code, t.account_no, w.name as signer, i.png, r.id as rep
from seed.store s
join accounts a on a.id = seed.id(s.n)
join rn_account_settings t on t.account_id = a.id
join seed.worker w on w.store = s.n and w.kind = 'advisor' and w.nth = 1
join seed.rep r on r.territory = s.territory
join seed.ink i on i.n = s.n % 3;

insert into rn_equipment_agreements (id, distributor_id, account_id, bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code,
  customer_no, jurisdiction, agreement_date, terms_id, terms_title, terms_body, status, printed_at, signature, signed_on_paper, signed_name,
  signed_title, signed_at, signature_cleared_at, signature_cleared_by, signature_clears, updated_at)
select distinct on (m.store) seed.id('agreement ' || m.store), seed.id(1), p.id, p.name, p.address, p.city, p.state, p.postal_code, p.account_no,
       p.state, seed.day(m.placed), t.id, t.title, t.body, case when signed then 'signed' when cleared then 'issued' else m.agreement end,
       case when m.agreement <> 'draft' then at end, case when m.agreement = 'signed' then p.png end, m.agreement = 'paper',
       case when signed or cleared then p.signer end, case when signed or cleared then 'Service Manager' end, case when signed then at end,
       case when cleared then at + interval '1 hour' end, case when cleared then p.rep end, cleared::integer, at
from seed.machine m
join seed.party p using (store)
join rn_equipment_terms t on t.distributor_id = seed.id(1) and t.jurisdiction = p.state
cross join lateral (select m.agreement in ('signed', 'paper') as signed, m.agreement = 'cleared' as cleared,
                           seed.at(seed.day(m.placed), '14:20') as at) d
where m.agreement is not null;

insert into rn_equipment_returns (id, distributor_id, account_id, bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code,
  customer_no, return_date, collected_by, created_by, status, printed_at, signature, signed_name, signed_title, signed_at, updated_at)
select distinct on (m.store) seed.id('return ' || m.store), seed.id(1), p.id, p.name, p.address, p.city, p.state, p.postal_code, p.account_no,
       seed.day(m.back), p.rep, p.rep, case when signed then 'signed' else 'draft' end, case when signed then at end, case when signed then p.png end,
       case when signed then p.signer end, case when signed then 'Service Manager' end, case when signed then at end, at
from seed.machine m
join seed.party p using (store)
cross join lateral (select m.back > 7 as signed, seed.at(seed.day(m.back), '11:30') as at) d
where m.condition is not null;

insert into rn_account_equipment (id, distributor_id, account_id, part_no, product_id, description, serial_no, placed_on, cost, source, note,
  agreement_id, return_id, removed_on, returned_condition, fittings_complete, fittings_missing, updated_at)
select seed.id(800 + m.n), seed.id(1), seed.id(m.store), m.part_no, p.id, p.description, 100000 + floor(seed.dice('serial ' || m.n) * 900000),
       seed.day(m.placed), round(c.price * case when old then 0.9 else 1 end, 2), case when old then 'import' else 'manual' end,
       case when old then 'imported from Equipment.xlsx · Placed' end, case when not old then seed.id('agreement ' || m.store) end,
       case when m.condition is not null then seed.id('return ' || m.store) end, seed.day(m.back), m.condition,
       -- Of one that is past use nobody counted the fittings.
       case when m.condition <> 'unusable' then m.back < 7 end, case when m.condition = 'good' and m.back > 7 then 'Two hose adapters' end,
       seed.at(seed.day(coalesce(m.back, m.placed)), '14:20')
from seed.machine m
join seed.product c using (part_no)
join rn_products p on p.distributor_id = seed.id(1) and p.part_no = m.part_no
cross join lateral (select m.agreement is null as old) o;

-- Birch Auto's tool is its own: the signed invoice made it so.
insert into rn_account_equipment (id, distributor_id, account_id, part_no, product_id, description, serial_no, placed_on, sold_on, sold_price,
  ownership, source, invoice_id)
select seed.id(830), l.distributor_id, l.account_id, l.part_no, l.product_id, l.description, '204187', i.doc_date, i.doc_date, l.unit_price, 'owned',
       'sale', i.id
from rn_invoice_lines l join rn_invoices i on i.id = l.invoice_id
where l.account_id = seed.id(302) and l.part_no = 'M-FR3' and i.status = 'signed';

-- So are two that their shops had before; one of them has gone since.
insert into rn_account_equipment (id, distributor_id, account_id, part_no, description, placed_on, sold_on, sold_price, ownership, removed_on)
values (seed.id(836), seed.id(1), seed.id(307), 'M-FR3', 'Fuel rail service tool', seed.day(620), seed.day(620), 340, 'owned', null),
       (seed.id(837), seed.id(1), seed.id(307), 'M-PS1', null, null, null, null, 'owned', seed.day(45));

-- The old workbook had its gaps and its remarks. One store changed its territory later, and one is no more.
update rn_account_equipment set cost = null, serial_no = null, placed_on = null where id = seed.id(809);
update rn_account_equipment set note = 'Needs a new hose · ' || note where id in (seed.id(808), seed.id(820));
update rn_account_equipment set territory_id = seed.id(105) where id = seed.id(821);
update rn_account_equipment set account_id = seed.id(399), account_name = 'Rusty Gate Garage' where id = seed.id(816);

-- What went out since there is a count left the warehouse; what came back is on the rep's van.
create table seed.handover as
select m.n, m.part_no, p.name, p.rep, seed.id('handover ' || m.store || e.reason) as doc, seed.id(e.location) as location, e.qty, e.reason, e.words,
       seed.day(e.ago) as day, seed.at(seed.day(e.ago), '14:20') as at
from seed.machine m
join seed.party p using (store)
join seed.store s on s.n = m.store
cross join lateral (values (case when m.agreement is not null then m.placed end, 600, -1, 'placement', 'Placed at '),
                           (m.back, 600 + s.territory, 1, 'return', 'Returned from ')) e (ago, location, qty, reason, words)
where e.ago is not null;
insert into rn_stock_docs (id, distributor_id, location_id, kind, status, doc_date, notes, created_by, created_at, posted_at)
select doc, seed.id(1), location, 'equipment', 'posted', day, words || name || ': ' || string_agg(part_no, ', ' order by n), rep, at, at
from seed.handover group by doc, location, day, words, name, rep, at;
insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, equipment_id, note, created_by, occurred_at,
  created_at)
select seed.id(1), h.location, e.product_id, h.part_no, h.qty, h.reason, h.doc, e.id,
       replace(words, 'Placed', 'placed') || h.name || ' · ' || e.serial_no, h.rep, h.at, h.at
from seed.handover h join rn_account_equipment e on e.id = seed.id(800 + h.n);
