-- Sixty stores and the people in them.

-- `weeks` is the call rhythm, `slot` how many weekdays ago the last call was due (0: one is due today), `parts` the size of the shelf.
-- `now` says how the last call stands where it is not simply done; it also marks stores that are served by the driver, retired or not set up.
create table seed.store (
  n integer primary key, name text, territory integer, city text, make text, weeks integer, slot integer, parts integer, terms text, now text
);
insert into seed.store values
  (301, 'Alder Ford',                 12, 'Provo',            'Ford',       1, 0,  34, 'Net 30',      null),
  (302, 'Birch Auto',                 12, 'Orem',             null,         2, 0,  22, 'Check',       null),
  (303, 'Cedar Kia',                  12, 'Springville',      'Kia',        1, 2,  40, 'Net 30',      'missed'),
  (304, 'Sorrel Nissan',              12, 'Lehi',             'Nissan',     1, 0,  46, 'Net 30',      'counting'),
  (305, 'Yarrow Subaru',              12, 'American Fork',    'Subaru',     2, 1,  38, 'Net 30',      'unsigned'),
  (306, 'Milk Creek Garage',          12, 'Spanish Fork',     null,         2, 0,  18, 'COD',         null),
  (307, 'Sedge Chevrolet',            12, 'Payson',           'Chevrolet',  1, 1,  52, 'Net 30',      null),
  (308, 'Two Bridges Tire & Lube',    12, 'Provo',            null,         2, 5,  26, 'Credit Card', null),
  (309, 'Thistledown Ford',           12, 'Orem',             'Ford',       1, 4,  60, 'Net 30',      null),
  (310, 'Thistledown Mazda',          12, 'Orem',             'Mazda',      2, 3,  36, 'Net 30',      null),
  (311, 'Old Depot Auto',             12, 'Nephi',            null,         4, 7,  20, 'Check',       null),
  (312, 'Dry Fork Diesel',            12, 'Price',            null,         4, 12, 17, 'Net 30',      null),
  (313, 'Quince Volkswagen',          12, 'Provo',            'Volkswagen', 2, 7,  33, 'Net 30',      null),
  (314, 'Third Bell Brake & Muffler', 12, 'Springville',      null,         2, 4,  19, 'Check',       'draft'),
  (315, 'Saltgrass Fleet Service',    12, 'Springville',      null,         2, 2,  24, 'Net 30',      'pulled'),
  (316, 'Pinyon Quick Lube',          12, 'American Fork',    null,         2, 8,  21, 'Cash',        null),
  (317, 'Teasel Toyota',              12, 'Lehi',             'Toyota',     1, 1,  44, 'Net 30',      'ordered'),
  (318, 'County Line Garage',         12, 'Payson',           null,         4, 9,  15, 'COD',         'retired'),
  (319, 'Wren Street Auto',           12, 'Provo',            null,         null, null, 0, null,       'new'),
  (320, 'Copper Gulch Auto Repair',   12, 'Heber City',       null,         4, 16, 23, 'Net 30',      null),
  (321, 'Elm Honda',                  1,  'Salt Lake City',   'Honda',      1, 1,  48, 'Net 30',      null),
  (322, 'Bramble Hyundai',            1,  'Murray',           'Hyundai',    2, 0,  35, 'Net 30',      'counting'),
  (323, 'Larch Volkswagen',           1,  'Sandy',            'Volkswagen', 2, 2,  31, 'Net 30',      null),
  (324, 'Rookery Auto Care',          1,  'Salt Lake City',   null,         2, 3,  20, 'Check',       null),
  (325, 'Thistledown Chevrolet',      1,  'West Jordan',      'Chevrolet',  1, 4,  54, 'Net 30',      null),
  (326, 'Quarry Road Garage',         1,  'Sandy',            null,         4, 6,  16, 'COD',         null),
  (327, 'Sagehen Service',            1,  'Tooele',           null,         4, 8,  18, 'Net 30',      null),
  (328, 'Tin Roof Auto Repair',       1,  'Salt Lake City',   null,         2, 5,  22, 'Credit Card', null),
  (329, 'Foxtail Jeep',               1,  'Bountiful',        'Jeep',       2, 6,  37, 'Net 30',      null),
  (330, 'Kilnfield Tire & Alignment', 1,  'Murray',           null,         2, 0,  25, 'Net 30',      null),
  (331, 'Plumb Line Auto',            1,  'West Jordan',      null,         4, 13, 19, 'Check',       null),
  (332, 'Harebell Buick GMC',         1,  'Murray',           'GMC',        2, 8,  42, 'Net 30',      null),
  (333, 'Granary Row Garage',         1,  'Salt Lake City',   null,         4, 17, 15, 'Cash',        null),
  (334, 'Saltbush Quick Lube',        1,  'Tooele',           null,         2, 9,  20, 'Net 30',      null),
  (335, 'Heron Lane Imports',         1,  'Bountiful',        null,         4, 10, 24, 'Net 30',      'missed'),
  (336, 'Tallow Street Auto',         1,  'Salt Lake City',   null,         2, 7,  17, 'COD',         'retired'),
  (337, 'Dunn Auto',                  5,  'Ogden',            null,         2, 0,  23, 'Net 30',      null),
  (338, 'Clover Ford',                5,  'Layton',           'Ford',       1, 2,  50, 'Net 30',      null),
  (339, 'Sandpiper Toyota',           5,  'Ogden',            'Toyota',     2, 1,  41, 'Net 30',      'ordered'),
  (340, 'Bitterbrush Chevrolet',      5,  'Logan',            'Chevrolet',  1, 3,  47, 'Net 30',      null),
  (341, 'Crossbill Garage',           5,  'Brigham City',     null,         2, 4,  18, 'Check',       null),
  (342, 'Mill Race Auto',             5,  'Logan',            null,         2, 8,  21, 'Net 30',      null),
  (343, 'Windbreak Diesel',           5,  'Preston',          null,         4, 6,  16, 'Check',       null),
  (344, 'Gosling Tire & Lube',        5,  'Layton',           null,         2, 7,  24, 'Credit Card', null),
  (345, 'Fold Mountain Subaru',       5,  'Logan',            'Subaru',     2, 3,  34, 'Net 30',      null),
  (346, 'Stub Line Auto Repair',      5,  'Evanston',         null,         4, 11, 17, 'COD',         null),
  (347, 'Long Bend Garage',           5,  'Pocatello',        null,         4, 15, 19, 'Net 30',      null),
  (348, 'Redstart Kia',               5,  'Pocatello',        'Kia',        2, 5,  32, 'Net 30',      null),
  (349, 'Halter & Sons Service',      5,  'Brigham City',     null,         4, 19, 15, 'Check',       null),
  (350, 'Mesa Lark Ford',             32, 'Grand Junction',   'Ford',       1, 1,  45, 'Net 30',      null),
  (351, 'Peach Bench Auto',           32, 'Grand Junction',   null,         2, 0,  22, 'Check',       null),
  (352, 'Oxbow Chevrolet',            32, 'Montrose',         'Chevrolet',  2, 3,  43, 'Net 30',      'unsigned'),
  (353, 'Bluestem Toyota',            32, 'Grand Junction',   'Toyota',     2, 6,  39, 'Net 30',      null),
  (354, 'High Ditch Garage',          32, 'Delta',            null,         4, 4,  16, 'COD',         null),
  (355, 'Tipple Auto & Diesel',       32, 'Craig',            null,         4, 9,  18, 'Net 30',      null),
  (356, 'Fallen Leaf Auto Care',      32, 'Rifle',            null,         2, 7,  20, 'Net 30',      null),
  (357, 'Sandstone Lane Service',     32, 'Moab',             null,         4, 14, 17, 'Credit Card', null),
  (358, 'Juniper Bench Honda',        32, 'Glenwood Springs', 'Honda',      2, 8,  37, 'Net 30',      null),
  (359, 'Orchard Gate Tire',          32, 'Delta',            null,         4, 18, 15, 'Check',       null),
  (360, 'Prairie Pass Auto',          null, 'Rifle',          null,         null, null, 0, null,       'new');

create table seed.city (city text primary key, state text, postal_code text, area text);
insert into seed.city values
  ('Provo', 'UT', '84601', '801'), ('Orem', 'UT', '84057', '801'), ('Springville', 'UT', '84663', '801'), ('Lehi', 'UT', '84043', '801'),
  ('American Fork', 'UT', '84003', '801'), ('Spanish Fork', 'UT', '84660', '801'), ('Payson', 'UT', '84651', '801'), ('Nephi', 'UT', '84648', '435'),
  ('Price', 'UT', '84501', '435'), ('Heber City', 'UT', '84032', '435'), ('Salt Lake City', 'UT', '84115', '801'), ('Murray', 'UT', '84107', '801'),
  ('Sandy', 'UT', '84070', '801'), ('West Jordan', 'UT', '84084', '801'), ('Tooele', 'UT', '84074', '435'), ('Bountiful', 'UT', '84010', '801'),
  ('Ogden', 'UT', '84401', '801'), ('Layton', 'UT', '84041', '801'), ('Logan', 'UT', '84321', '435'), ('Brigham City', 'UT', '84302', '435'),
  ('Preston', 'ID', '83263', '208'), ('Pocatello', 'ID', '83201', '208'), ('Evanston', 'WY', '82930', '307'), ('Moab', 'UT', '84532', '435'),
  ('Grand Junction', 'CO', '81501', '970'), ('Montrose', 'CO', '81401', '970'), ('Delta', 'CO', '81416', '970'), ('Craig', 'CO', '81625', '970'),
  ('Rifle', 'CO', '81650', '970'), ('Glenwood Springs', 'CO', '81601', '970');

insert into accounts (id, distributor_id, name, territory_id, group_id, archived_at, archived_by)
select seed.id(n), seed.id(1), name, seed.id(100 + territory), case when name ~ '^Thistledown' then seed.id(401) end,
       case when now = 'retired' then seed.at(seed.day(85), '15:00') end, case when now = 'retired' then seed.id(201) end
from seed.store;

-- The series of calls runs from the day on which the last one was due; one that is due today goes by Monday when today is on a weekend.
insert into rn_account_settings (distributor_id, account_id, price_list_id, account_type_id, account_no, oem_account_no, terms,
  call_frequency_weeks, call_anchor, call_dow, labor_rate, markup, manufacturer, group_name, phone, address, city, state, postal_code, notes,
  bill_to_name, bill_to_address, bill_to_city, bill_to_state, bill_to_postal_code, po_required, is_delivery, spiff_mode, spiff_pay_technician,
  created_at)
select seed.id(1), seed.id(s.n),
       seed.id(case when g.name is not null then 503 when s.n = 301 or s.name ~ 'Fleet|Diesel' and s.territory <> 32 then 502 else 501 end),
       t.id, '00' || 41000 + s.n * 37, case when s.make in ('Ford', 'Chevrolet', 'GMC') then '0' || 7200 + s.n end, s.terms,
       s.weeks, a.due, extract(dow from a.due), case when s.make is null then 109 else 139 end + 5 * floor(6 * seed.dice('rate ' || s.n)),
       case when seed.dice('markup ' || s.n) < 0.25 then 0.8 end, s.make, g.name, format('(%s) 555-01%s', c.area, s.n - 280),
       100 + floor(seed.dice('number ' || s.n) * 1900) || ' ' || seed.pick('{N Canal St,W Depot Rd,S Orchard Ave,E Mill Ln,Industrial Way,
         W Center St,N Quarry Rd,S Depot St,Old Farm Rd,E Railroad Ave}', 'street ' || s.n),
       s.city, c.state, c.postal_code,
       case when s.n = 301 then 'Independent shop that works on nothing but Fords. Ask for Pat at the parts counter.'
            when seed.dice('notes ' || s.n) < 0.4 then seed.pick('{Park behind the building.,Parts window opens at 8.,Closed for lunch from 12 to 1.,
              Ask at the desk for the key to the fluid room.,Counts its own stock on the last Friday of the month.}', 'note ' || s.n) end,
       g.name, g.address, g.city, g.state, g.postal_code, s.make is not null and seed.dice('po ' || s.n) < 0.3, s.now in ('ordered', 'pulled'),
       case when s.n = 303 then 'band' when s.n = 313 then 'rebate' when s.make is not null then 'product' end,
       case when s.n % 5 = 3 then 'card' end, seed.ago(370)
from seed.store s
join seed.city c using (city)
join rn_account_types t on t.distributor_id = seed.id(1) and t.name = case when s.make is null or s.n = 301 then 'Independent' else 'Dealership' end
cross join lateral (select case s.slot when 0 then base else seed.day(s.slot) end as due from seed.clock) a
left join (values ('Thistledown Auto Group', 'PO Box 3120', 'Orem', 'UT', '84057')) g (name, address, city, state, postal_code)
  on s.name ~ '^Thistledown'
where s.now is distinct from 'new';

-- Every territory writes its give-aways off to an account of its own.
insert into accounts (id, distributor_id, name, territory_id)
select seed.id(380 + nth::integer), seed.id(1), name || ' Throw-away', id
from (select *, row_number() over (order by name) as nth from territories where distributor_id = seed.id(1)) t;
insert into rn_account_settings (distributor_id, account_id, internal_kind, notes)
select distributor_id, id, 'writeoff', 'The territory''s throw-away account. Nothing sold to it is revenue.'
from accounts where name like '% Throw-away';

-- The people at each store: whom the rep writes to, and who earns on the products.
create table seed.worker as
select seed.id('worker ' || n || kind || nth) as id, n as store, kind, nth, count(*) over (partition by n, kind) as colleagues,
       case when n = 301 and kind = 'parts' and nth = 1 then 'Pat Delaney' else
         seed.pick('{Aaron,Alma,Beth,Boyd,Carla,Cody,Dana,Derek,Elena,Floyd,Gina,Hank,Inez,Jared,Josie,Kurt,Lena,Lyle,Marta,Miles,Nadia,Omar,Paula,
                     Reed,Rosa,Scott,Tessa,Troy,Vera,Wade}', 'first ' || n || kind || nth) || ' ' ||
         -- A family name only once in a store.
         ('{Abbott,Barlow,Cardenas,Cope,Dalley,Eckers,Farley,Gallegos,Hobbs,Ibarra,Jessop,Kimber,Lund,Maez,Nebeker,Okada,Pratt,Quist,Rasband,
            Sorensen,Tafoya,Udall,Vance,Wixom,Yates,Zundel}'::text[])[1 + (n * 7 + 3 * row_number() over (partition by n order by kind, nth)) % 26]
       end as name
from seed.store s
cross join lateral (values
  ('advisor', case when make is null then 1 else 2 + n % 2 end),
  ('technician', case when make is null then 2 else 3 + n % 3 end),
  ('parts', 1 + n % 2)) k (kind, number)
cross join generate_series(1, number) nth
where s.parts > 0;

-- Some have yet to say which card they are paid on. Where a commission report knows people by number, the number has been remembered. Birch
-- Auto came with a workbook, its people too.
insert into rn_account_employees (id, distributor_id, account_id, name, kind, sort, source, account_number, employee_id, dms_aliases, address, city,
  state, postal_code, email, phone, dob, created_at)
select w.id, seed.id(1), a.account_id, w.name, kind, nth - 1, case when kind = 'parts' then 'signature' when store = 302 then 'spiff-tab' else 'manual' end,
       case when (nth = 1 or store % 3 > 0) and (kind <> 'parts' or store % 6 = 1) then
         '9990' || lpad(floor(seed.dice('card ' || w.id) * 1e12)::bigint::text, 12, '0') end,
       number, case when store = 307 and kind = 'technician' then array[number::text] end,
       h.address, h.city, h.state, h.postal_code, h.email, h.phone, h.dob, seed.ago(300)
from seed.worker w
join rn_account_settings a on a.account_id = seed.id(store)
cross join lateral (select 1000 + floor(seed.dice('number ' || w.id) * 9000)::integer as number) n
left join lateral (
  select number % 900 + 100 || ' ' || seed.pick('{Alder Ct,Mill St,Canyon Rd,W 300 N,Orchard Dr}', 'home ' || w.id) as address,
         a.city, a.state, a.postal_code, replace(lower(w.name), ' ', '.') || '@example.com' as email,
         format('(%s) 555-02%s', substr(a.phone, 2, 3), lpad((number % 100)::text, 2, '0')) as phone, date '1966-02-11' + number as dob
) h on kind <> 'parts';

insert into rn_account_contacts (id, distributor_id, account_id, role_label, name, email, sort, updated_at)
select seed.id('contact ' || id), seed.id(1), seed.id(store), case kind when 'parts' then 'Parts Manager' else 'Service Manager' end, name,
       replace(lower(name), ' ', '.') || '@example.com', case kind when 'parts' then 0 else 1 end, seed.ago(300)
from seed.worker where kind in ('parts', 'advisor') and nth = 1;
