-- The paper of the calls: invoices, the maker's slips, credit memos, and the money taken for them.

-- Prices as they stood on each day.
create table seed.price as
select price_list_id, product_id, price, effective_from as since,
       lead(effective_from, 1, 'infinity') over (partition by price_list_id, product_id order by effective_from) as until
from rn_price_list_items where distributor_id = seed.id(1);

create table seed.line as
select n.call, k.kind, k.product_kind, n.part_no, p.id as product_id, p.description, p.oem, n.ordered as qty, n.note, n.sort,
       case when k.kind <> 'oem' then round(m.price, 2) end as price, case when k.kind <> 'oem' then f.incentive_per_container end as incentive
from seed.count n
join seed.call c on c.id = n.call
join rn_products p on p.id = seed.id('product ' || n.part_no)
cross join lateral (select case when n.ordered < 0 then 'credit' when n.oem then 'oem' else 'product' end as kind,
                           case when n.store between 381 and 384 then nullif(p.kind, 'product') end as product_kind) k
left join rn_account_settings a on a.account_id = seed.id(n.store)
left join seed.price m on m.price_list_id = coalesce(a.price_list_id, seed.id(501)) and m.product_id = p.id and c.day >= m.since and c.day < m.until
left join rn_account_pricing f on f.account_id = seed.id(n.store) and f.part_no = n.part_no
where n.ordered <> 0 and c.state <> 'counting';

-- A document for each kind of line. Now and then the first one was wrong: voided, and raised again.
create table seed.paper as
select seed.id('paper ' || call || kind || coalesce(product_kind, '') || try) as id, call, kind, product_kind, c.store, c.territory, c.back, c.day,
       case try when 0 then 'void' else c.state end as state, c.at + (25 + 5 * try) * interval '1 minute' as at,
       s.is_delivery is true and kind <> 'credit' as by_driver
from (select distinct call, kind, product_kind from seed.line) d
join seed.call c on c.id = d.call
left join rn_account_settings s on s.account_id = seed.id(c.store)
cross join lateral generate_series(case when kind = 'product' and c.state = 'done' and seed.dice('wrong ' || call) < 0.008 then 0 else 1 end, 1) try;

-- `done` is the handover, signature included. What a driver brings arrives two days later, and the document takes that date.
alter table seed.paper add status text, add done timestamptz;
update seed.paper set
  status = case when state in ('void', 'draft') then state when state in ('ordered', 'pulled') and by_driver then 'ordered' else 'signed' end,
  done = case when state in ('void', 'draft') or state in ('ordered', 'pulled') and by_driver then null
              when by_driver then seed.at(seed.day(back - 2), '10:40') else at + interval '8 minutes' end,
  day = case when by_driver and state = 'done' then seed.day(back - 2) else day end;

-- Three hands to sign with.
create table seed.ink (n integer, png text);
insert into seed.ink values
  (0, 'data:image/png;base64,'
    'iVBORw0KGgoAAAANSUhEUgAAAggAAACWAQMAAACBweI6AAAABlBMVEURERERERH8RSycAAAAAnRSTlMA/1uRIrUAAAQpSURBVHja7ZjBbuM2EIZ/ggfePC9gmK9hoK70Sgb2UBerWg'
    'xy6K19hH2RRcEgh701L1C0DHLIrWWwhxCIIHVn5DjpqnKVcFEUqOYa5aP5czjzD4E55phjjjnm+Hejc5kA6mImoeza3E1cdnkA3aD0WQQTQSFPyACdJ6V1UE3eUQDYZxH4v+usbTSA'
    '6rK2kQDd5WSEioC5z7kaKgD04Sojp3QArL7NyCnjgULdZRyGcUCFmPIICanKuBYAInZ5BBWxK15PWMmBblZZBB2wodcTloD2WGUQNj3BuByCcVhkENZCIP36i7H7IgTA5BEIMOr1l3'
    'PbE86yCIsvQdDuv0AYFik7kRB7gh8SajeZwNfTb4e+YmKKhAPhzeff6xcQloDy33z+vfn4QkLdf0/HzdPF6wj2SLBnA4Ly4zpcPxKeLFU5/F6PE9SRwPL1lmY/JJAfzQf9SFAPHtDi'
    'L9OQYN0owVz7B/mr4gOgVlzBkFCO5yRdX9wLQd94wP4qPX1I2I/fC3t9ee+k6F46oFxITx8SmtMEoAXo3AF7EtUGBJ3GCWUwHVTLXuSTGWhIVOsJz/yuCeNV7jtPnRxBoR1UIlGtJz'
    'wz/n9/mD3hracW5negMg46GlFNCKZ7MmmlG6/2D97uQT8DyTiYYEQ1IZRtffzt9Xi/UB9d0cL+0BPIG7GZQui8edRvzH1z1zu7dZuGD1HxBqzrXYnq01O1p49CCOe3rmqwX0DzBkpu'
    'IDoIgdJTtaM43v2/v0JqUK1gPLGGJCaRb6INQHkQwvpxwtWPbAfTgVBx6aWewPJTc1JI8TBXpO6SiksQS5CYYB04ufY4+nbVnnBi3UpfJx2WsGA1mVBCCLJ8JwMppROEdqUvovFLFF'
    'ixhgtZXLuD/FZ+RBlOEZbmMpJfogJrwYRGCCYeCn+EHh0g+A40GzqP5DZIWHG1XkAlITxeq7q7Gx+MmZA2pIPFRiWwFly0ohAey5rpuvHhnBvEbm1NKLBWEUvWcCGLa/dU1soTcxTb'
    'wO2uML7A2gRsWMOFZI92z8pa7U9OKNhV5CusyWPDGi5kce0waQSULhIr8glry7UyMUEyyalJcwvPWYjJuviJANECJItrZybNTmID76I9i1gXwJqJJJmkHfmpFkTdhPI8yKCzZl1Iaq'
    'p2dpqLST3BeHybgB2frnnnRaFyWvuvAHXra3J4G4GdlQRyQmgnE/QH15GTu7Plgcu0fQecOEIWXCDOWtt7h+3+WBHV1FcmC+jfdFv0rXn7tK7qJrpUcjA/CYHjTXz5Wxl5mPfml8PI'
    'Woe/lNBpY3OAqeh9+scbNJ7WESaVX8eTvfF0WjeguP8qHIvey6MFhabMeRarHd2kOudpzga6inXOK6dpTO3rrOfF7o/OFTkEdF07OXtGhMh+qEWFOeaYY4455phjjjn+Z/EnizTDTX'
    'QnF4UAAAAASUVORK5CYII='),
  (1, 'data:image/png;base64,'
    'iVBORw0KGgoAAAANSUhEUgAAAggAAACWAQMAAACBweI6AAAABlBMVEURERERERH8RSycAAAAAnRSTlMA/1uRIrUAAAQfSURBVHja7ZixbiM3EIZ/gsV05gsIy9dwodt9pQApsofoJB'
    'ouVN4b5J4kCQ0XLv0I4cGFu5jCFV4jm2U8XOludTgqRxFImp3GgAF9omaGM/9PYI455phjjjn+0xDBFBJU8IWEJgyFhHAbygCyR2OLCOShXFkiLWRXRNAGoozQAFgVEdav5dgUdUTP'
    'XVnUER1AoaQjhAfUY8nVEA7Q2/uCnpIOaORjQU+RBdbiU0ExyHA7+IKeUobL0RX0lIrlaAsIOpZjVZ9PqCJhWRURpMVSn09YREKlzicsY0ErMv8j4fKVACg6/2K0sSWUtF+lt5DQ5B'
    'NIHF3OrIHzA3DxSrhyR7u4lCCfMwnclmZKoMdiwl0OwcfGVsa3kxu/zSdoO51SmnIIbk/YTQj1GYTG/jghrM4gbOxPE0KXuOvSpAnhuwh0kjBZ38JfpOd6giCOCNJdpKVGgiCDXfvJ'
    'GqvSUiNF+ONAoHjYKik1UgT6275zB1WVJCTkVuxJ9at9GQkby0to8e1i+hShgnpzsxsJwQI1j99vlcKlCfrtzac45sSL5fG9TOnG5ISpWzkS5M6yGFhmFHMkLP2eQB8ti4HLfY6PYz'
    'hBWHl6jkdUNzaKAT7z8JV/SSnfOKvfOvVsuNz6yrKyYsJm/GgT+i8SPk14eSVADEAjDgQRuCz853CIlANoeVnsXBVAA2syy9rMA9THT+hwfTBRjUnvzasHWz9B/QmshOUb6AHtYgNt'
    'Ouj9IcKJ3X39YFcD9Hug+0zYGNbLMpiD6pb9CcL2zr4b0CgILy0rKxdL1wOqj8nkjKguTZB3W/MyYK0gnbSoWViJPnbQhnMhYzk27oQKut+aXY+eQE4arJjASdBGjilQwUImxTsvrC'
    'cldr3oCMpK/vnCgRyXT/X7rgom9KfU4KDkQy898bca0WEsKdsOf7DFIW2MWdMOWt520hEaSCM9izsequJzMyGc8DA82PuKbjuyhDWkIYexIMCXk8vg/oWgtl4ZQg9p2H9yQbLcQbtU'
    '5DVIdJBGG8SCZBK0YgJ5kGni/zL8Bou4y7ZWrgYpCzJrJogMz8M+C22t3Qr0uwHnIpMQZWC70q4FBcRcgEZuht+Ebxvbgfjrr9l/Ikskc86839z4+IhAW27nxJZOE8RH//P1eG76YJ'
    'mQZVhWgHhwYU+Q3L0XyLJdNRNunrfjL5dDJKwzzZ68u33eK5w4yyr0ma8o8u766ZA7/jFV3rMK36T32/tp7hYyy4aTA33Qv9RHhKynAOlBvzXV9DIu8lyX6KCW62OCynN+A9SqX0xz'
    't8jyWbyd1F/dm2nuFus8gnZVcM00d4s+j0C9DvaIoDNfRCRLhKMHRp37KhNCfywOdO7LkA7+WKepbBsfDApeUfZCcVFGKDzAqELmmGOOOeaYY4455vje+AcMKMwa5h2IFAAAAABJRU'
    '5ErkJggg=='),
  (2, 'data:image/png;base64,'
    'iVBORw0KGgoAAAANSUhEUgAAAggAAACWAQMAAACBweI6AAAABlBMVEURERERERH8RSycAAAAAnRSTlMA/1uRIrUAAAN2SURBVHja7Zg9btwwEIUfwYJdeAFBvIYCCNKVVArIYkXAhW'
    '+Rq4S5SMIuZRiksAIIYjLUyl4DXq20s3AaTecF/ImcP74ZYLfddtttt93e1VR0TEIXeyYhxoEHkKOIPIIOqHmOMA7aswi1hQwswpHiySIMQM3KCNFTRnCuIQIQDScjpIfs9cipCgfl'
    '9RcOwUI79d0yUtJCW/mTEQwNGIgfDEIOVBC/GXldAQfgDyMhSqAF2p5F6P8R2tsJLRCA8sAmlByC8EBV3U4IiZDnHIJ0PIJPBK1vbw93IVguQVlAqZvLW7iJ8Mgi4C6Eh5sJciLIB/'
    'cfCZb63D0IX9+HIO3bP36gkKwi6JUEeTGwZiXhsqKpsY5g/IJYWUWow4JYWUU4XiLIfiWhv0RQYSEfzggiNK/E5tkf7grhMIuaM0I9XgsmEdSJMMyihgg63VnEc53YLdUmhBPDnHhE'
    'MOOkueuz745XCHJMogoGTRoZJjec3f3tUMw9CsKpb1MyJYIYzaS5lb8SirnTQjj9eUqmigiyT1XUJbm5nKsvBJMDYyBF0wDKp1/HJC5eJPwSQRJBUDL1RDCOXEKKebjiyPnNgnRVDh'
    'kaOnZD36O3UKUjnWpSDovvJqQ7ZFC+PRGOSRNQnZOw6MgDJiy+3ZC2zaBdSzq7obMTgW5uABnpAhcniGdCn8HYllKiSQ4IUxJqBx2jX5hiJg0D9Rgy1CioFzZ0EPQQ9Gnl0fkYny6P'
    'lM8En6FCQadu6N/QQlEkZZDRqkjHuKzEyEVKuQwHFOT3kOr4MDVMMdYDJfl4RQ1Ca5ehR0G9MKQ6rk5jaEwjVIXrBJsJIgzk3DolweS7Oto1uhraoJQBJUXBp6ZsHiffqWuSu5zSLs'
    '9RSo+S0tCnVNZrB8A8QZBXKJRDRt7zdJD1a4l88lJZotAWOfnQpyl69UbAJAiJ+8IAhtLQq00TT5qz0oBRVKf2GNQmMUHTogXagOJ4atFBb5JlNLE64FdAMZx6Yag3SzGfhr2Pc+Cb'
    '4+a5O0A8uZc3u9k2x4tA3YCG3nqOwKeNg1/qpjR4mzkC3cbhc6CuSB3IPLf1jcrwQP3w1QKi3qixK3oeWUsQQ0XUcRYx2pFM4CyDqIw61kKKZAFvKUbahbmYi+AuB2vPXlDyVmLkyn'
    'iHRS13WayYl9htt91222233Xbb7b3tL1iRgF+k0PWPAAAAAElFTkSuQmCC');

-- Before there were tablets, customers signed the printed copy and incentives were paid from the office.
insert into rn_invoices (id, distributor_id, account_id, territory_id, visit_id, raised_by, kind, product_kind, status, doc_date, week_ending,
  customer_no, bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code,
  ship_to_name, ship_to_address, ship_to_city, ship_to_state, ship_to_postal_code, customer_po, signature, signed_on_paper, signed_at, received_by,
  paid_by, ordered_at, pulled_by, pulled_at, delivered_at, delivered_by, voided_at, spiff_paid_outside_at, created_at)
select p.id, seed.id(1), a.id, a.territory_id, p.call, r.id, p.kind, p.product_kind, p.status, p.day, private.pay_week(p.day, seed.id(1)),
       case when p.kind = 'oem' then coalesce(s.oem_account_no, s.account_no) else s.account_no end,
       coalesce(s.bill_to_name, a.name), coalesce(s.bill_to_address, s.address), coalesce(s.bill_to_city, s.city),
       coalesce(s.bill_to_state, s.state), coalesce(s.bill_to_postal_code, s.postal_code), a.name, s.address, s.city, s.state, s.postal_code,
       case when s.po_required then 40000 + floor(9999 * seed.dice('po ' || p.call)) end,
       case when d.signed and p.day >= tablets then i.png end, d.signed and p.day < tablets, p.done,
       case when d.signed then coalesce(w.name, r.name) end,
       case when d.signed and p.kind = 'product' then
         case s.terms when 'Credit Card' then 'card' when 'Cash' then 'cash' when 'Check' then 'check' when 'COD' then 'check' else 'charge' end end,
       case when p.by_driver then p.at end, case when d.pulled then seed.id(206) end, case when d.pulled then p.at + interval '5 hours' end,
       p.done, case when d.signed then case when p.by_driver then seed.id(204) else r.id end end,
       case p.status when 'void' then p.at + interval '4 minutes' end, case when p.day < tablets then seed.at(tablets, '09:00') end, p.at
from seed.clock, seed.paper p
join accounts a on a.id = seed.id(p.store)
join seed.rep r using (territory)
cross join lateral (select p.done is not null as signed, p.by_driver and p.state <> 'ordered' as pulled) d
left join rn_account_settings s on s.account_id = a.id
left join seed.worker w on w.store = p.store and w.kind = 'parts' and w.nth = 1 + floor(w.colleagues * seed.dice('signs ' || p.call))
left join seed.ink i on i.n = (p.store + coalesce(w.nth, 0)) % 3
order by p.at, p.store, array_position('{product,oem,credit}', p.kind), p.id;

insert into rn_invoice_lines (id, distributor_id, invoice_id, visit_line_id, product_id, part_no, description, oem, qty, unit_price, unit_incentive,
  note, sort)
select seed.id(p.id || l.part_no), seed.id(1), p.id, seed.id(l.call || l.part_no), l.product_id, coalesce(c.bill_no, l.part_no), l.description,
       l.oem is not null, l.qty, l.price, l.incentive, l.note, row_number() over (partition by p.id order by l.sort) - 1
from seed.paper p
join seed.line l on l.call = p.call and l.kind = p.kind and l.product_kind is not distinct from p.product_kind
join rn_products c on c.id = l.product_id;

-- The sheets come after their paper: else each document would find a call that it doesn't bill yet, and open it again.
insert into rn_visit_lines (id, distributor_id, visit_id, part_no, product_id, par_at_visit, counted, suggested, ordered, note, sort)
select seed.id(call || part_no), seed.id(1), call, part_no, seed.id('product ' || part_no), par, counted, par - counted, ordered, note, sort
from seed.count;

-- What a customer wanted beyond the shelf and the van did not have.
update rn_visit_lines l
set lost_qty = 1 + floor(4 * seed.dice('lost ' || l.id)), lost_unit_value = p.container_cost + coalesce(p.incentive_per_container, 0)
from rn_account_pricing p
where l.distributor_id = seed.id(1) and l.counted is not null and seed.dice('wanted ' || l.id) < 0.004
  and p.account_id = l.account_id and p.part_no = l.part_no;

-- Gil could not find all that one delivery asks for.
with short as (
  update rn_invoice_lines l set qty = l.qty - 2, qty_asked = l.qty, short_note = 'Two left on the shelf'
  where id = (select l.id from rn_invoice_lines l join seed.paper p on p.id = l.invoice_id
              where p.state = 'pulled' order by l.qty desc, l.sort limit 1)
  returning visit_line_id, qty
)
update rn_visit_lines l set delivered = short.qty from short where l.id = short.visit_line_id;

-- Two customers found a mistake after they had signed: the ink was cleared, and somebody has to go back.
update rn_invoices set signature = null where id in (select id from seed.paper where state = 'unsigned' and kind = 'product');

-- Whoever pays on the spot pays the whole document.
insert into rn_payments (id, distributor_id, account_id, territory_id, invoice_id, method, amount, reference, received_on, week_ending, received_by,
  created_at)
select seed.id('payment ' || i.id), seed.id(1), i.account_id, i.territory_id, i.id, i.paid_by, t.invoice_total,
       case i.paid_by when 'check' then 'No. ' || 2000 + floor(7000 * seed.dice('check ' || i.id)) when 'card' then '•••• 4417' end,
       i.doc_date, i.week_ending, i.delivered_by, i.delivered_at
from rn_invoices i join rn_invoice_summary t using (id)
where i.distributor_id = seed.id(1) and i.status = 'signed' and i.paid_by <> 'charge' and t.invoice_total > 0;

-- Independent shops on terms hand the rep a check on a later call. Dealerships pay the office.
insert into rn_payments (id, distributor_id, account_id, territory_id, method, amount, reference, notes, received_on, week_ending,
  received_by, created_at)
select seed.id('on account ' || p.id), seed.id(1), i.account_id, i.territory_id, 'check', i.invoice_total,
       'No. ' || 2000 + floor(7000 * seed.dice('check ' || p.id)), i.document_no, c.day, private.pay_week(c.day, seed.id(1)), r.id, c.at
from seed.paper p
join seed.store s on s.n = p.store and s.make is null and s.terms = 'Net 30'
join rn_invoice_summary i on i.id = p.id and i.status = 'signed' and i.kind = 'product'
join seed.rep r on r.territory = p.territory
cross join lateral (select day, at from seed.call
                    where store = p.store and day > p.day + 20 and state = 'done' and not missed order by day limit 1) c;
