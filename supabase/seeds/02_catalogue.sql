-- The catalogue: 250 products, three price lists, prices by date.

-- `monthly` is what a middling store uses in four weeks; `peak` the month in which it uses most.
create table seed.product (
  part_no text primary key, part_short text, description text, category text, size text, case_qty integer, price numeric,
  monthly float, peak integer, oem text, make text, special_order boolean not null default false, kind text not null default 'product', sort serial
);

-- The firm's own line. Some share a short number, some differ by nothing but a leading zero, as in life.
insert into seed.product (part_no, part_short, description, category, size, case_qty, price, monthly, peak) values
  ('K7-5',   'K7',  'KX Fuel injector cleaner',             'Fuel system',  '5 oz',        24,     9.90, 16,  null),
  ('K7-16',  null,  'KX Fuel rail cleaner, pressurized',    'Fuel system',  '16 oz',       12,    24.20, 5,   null),
  ('K9-1',   'K9',  'KX Intake valve cleaner',              'Fuel system',  '11 oz',       12,    18.60, 6,   null),
  ('K9-4',   'K9',  'KX Throttle body cleaner',             'Fuel system',  '13 oz',       12,     6.75, 7,   null),
  ('K11',    null,  'KX Gasoline stabilizer',               'Fuel system',  '8 oz',        24,     4.10, 3,   10),
  ('K12-32', 'K12', 'KX Diesel anti-gel',                   'Fuel system',  '32 oz',       12,    11.90, 4,   1),
  ('K12-64', null,  'KX Diesel injector conditioner',       'Fuel system',  '64 oz',       6,     21.40, 2,   null),
  ('K14',    null,  'KX Catalyst cleaner',                  'Fuel system',  '16 oz',       12,    18.35, 2,   null),
  ('115',    null,  'KX Engine oil conditioner',            'Engine',       '11 oz',       24,     9.50, 14,  null),
  ('116',    null,  'KX Engine flush',                      'Engine',       '11 oz',       24,     8.20, 12,  null),
  ('118',    null,  'KX High-mileage oil supplement',       'Engine',       '15 oz',       12,     7.80, 5,   null),
  ('12',     null,  'KX Moly grease cartridge',             'Engine',       '14 oz',       40,     3.95, 6,   null),
  ('12-5',   null,  'KX Moly grease, pail',                 'Engine',       '35 lb',       null, 118.00, 0.3, null),
  ('0120',   null,  'KX Engine oil 0W-20, full synthetic',  'Engine',       '55 gal',      null, 712.00, 0.6, null),
  ('0121',   null,  'KX Engine oil 5W-30, full synthetic',  'Engine',       '55 gal',      null, 698.00, 0.4, null),
  ('0122',   null,  'KX Diesel engine oil 15W-40',          'Engine',       '55 gal',      null, 655.00, 0.2, null),
  ('203',    null,  'KX Radiator flush',                    'Cooling',      '16 oz',       24,     4.00, 8,   10),
  ('204',    null,  'KX Cooling system sealer',             'Cooling',      '12 oz',       24,     5.45, 4,   null),
  ('205',    null,  'KX Coolant conditioner',               'Cooling',      '16 oz',       24,     4.70, 7,   10),
  ('0210',   null,  'KX Coolant, all makes, premixed',      'Cooling',      '16 gal',      null, 188.00, 1.2, 10),
  ('0211',   null,  'KX Coolant, extended life, gallon',    'Cooling',      '1 gal',       6,     13.60, 10,  10),
  ('0220',   null,  'KX Transmission fluid, multi-vehicle', 'Transmission', '16 gal',      null, 384.00, 0.9, null),
  ('0221',   null,  'KX CVT fluid',                         'Transmission', '16 gal',      null, 452.00, 0.5, null),
  ('221',    null,  'KX Transmission conditioner',          'Transmission', '11 oz',       24,     8.95, 9,   null),
  ('222',    null,  'KX Transmission flush',                'Transmission', '11 oz',       24,     7.60, 8,   null),
  ('223',    null,  'KX Transmission sealer',               'Transmission', '11 oz',       12,     9.10, 2,   null),
  ('0240',   null,  'KX Gear oil 75W-90',                   'Driveline',    '16 gal',      null, 396.00, 0.3, null),
  ('241',    null,  'KX Gear oil 75W-90, quart',            'Driveline',    '32 oz',       12,     9.85, 8,   null),
  ('242',    null,  'KX Limited-slip additive',             'Driveline',    '4 oz',        24,     5.15, 4,   null),
  ('0250',   null,  'KX Power steering fluid',              'Steering',     '5 gal',       null, 128.00, 0.6, null),
  ('251',    null,  'KX Power steering conditioner',        'Steering',     '11 oz',       24,     6.40, 7,   null),
  ('B5',     null,  'KX Brake fluid DOT 4',                 'Brakes',       '5 gal',       null, 186.00, 0.7, null),
  ('0B5',    null,  'KX Brake bleeder adapter set',         'Brakes',       'set of 5',    null,  46.50, 0.3, null),
  ('B7',     null,  'KX Brake parts cleaner',               'Brakes',       '14 oz',       12,     3.35, 30,  null),
  ('B8',     null,  'KX Brake parts cleaner, drum',         'Brakes',       '55 gal',      null, 540.00, 0.2, null),
  ('B12',    null,  'KX Brake caliper grease',              'Brakes',       '8 oz',        12,    10.90, 3,   null),
  ('310-2',  null,  'KX A/C evaporator cleaner',            'Air and A/C',  '8 oz',        12,    12.30, 7,   7),
  ('311',    null,  'KX A/C oil charge with dye',           'Air and A/C',  '3 oz',        24,     9.25, 6,   7),
  ('312',    null,  'KX Cabin odor treatment',              'Air and A/C',  '5 oz',        24,     8.60, 8,   6),
  ('410-1',  null,  'KX Battery terminal cleaner',          'Electrical',   '15 oz',       12,     9.05, 5,   1),
  ('411',    null,  'KX Battery terminal protector',        'Electrical',   '12 oz',       12,     6.90, 5,   1),
  ('412',    null,  'KX Electrical contact cleaner',        'Electrical',   '11 oz',       12,     7.25, 4,   null),
  ('413',    null,  'KX Dielectric grease',                 'Electrical',   '3 oz',        12,     5.95, 2,   null),
  ('S1',     null,  'KX Penetrating oil',                   'Shop',         '11 oz',       12,     4.85, 12,  null),
  ('S2',     null,  'KX Silicone lubricant',                'Shop',         '10 oz',       12,     5.05, 5,   null),
  ('S3',     null,  'KX White lithium grease',              'Shop',         '10 oz',       12,     5.20, 4,   null),
  ('S4',     null,  'KX Glass cleaner',                     'Shop',         '19 oz',       12,     3.10, 14,  null),
  ('S5',     null,  'KX Hand cleaner with pumice',          'Shop',         '1 gal',       4,     15.80, 4,   null),
  ('S6',     null,  'KX Washer fluid, winter',              'Shop',         '1 gal',       6,      2.95, 18,  12),
  ('S7',     null,  'KX Parts washer solvent',              'Shop',         '16 gal',      null, 132.00, 0.5, null),
  ('S8',     null,  'KX Absorbent, granular',               'Shop',         '25 lb',       null,   9.40, 6,   null),
  ('S9-100', 'S9',  'Nitrile gloves, large',                'Shop',         'box of 100',  10,    11.60, 10,  null),
  ('S9-200', 'S9',  'Nitrile gloves, extra large',          'Shop',         'box of 100',  10,    11.90, 8,   null),
  ('S10',    null,  'Shop towels, blue',                    'Shop',         'roll of 200', 8,      8.75, 9,   null);

-- What a shop does with them: what the service is called there, what advisor and technician earn on one, how long it takes, and for
-- bulk fluids how much of the container one service uses.
create table seed.service (
  part_no text primary key, label text, advisor numeric, tech numeric, hours numeric, gallons numeric, quarts numeric,
  per_container numeric generated always as (coalesce(gallons * 4 / quarts, 1)::integer) stored
);
insert into seed.service values
  ('K7-5',   'Injector cleaning',       2.00, 1.00, 0.2, null, null),
  ('K7-16',  'Fuel rail service',       4.00, 2.00, 0.8, null, null),
  ('K9-1',   'Intake valve service',    3.00, 2.00, 0.6, null, null),
  ('K12-64', 'Diesel fuel service',     2.00, 2.00, 0.3, null, null),
  ('K14',    'Catalyst service',        3.00, 2.00, 0.3, null, null),
  ('115',    'Oil system service',      2.00, 1.00, 0.2, null, null),
  ('116',    'Engine flush',            1.00, 1.00, 0.3, null, null),
  ('0120',   'Oil change, synthetic',   0.50, 0.25, 0.4, 55,   5),
  ('0121',   'Oil change, 5W-30',       0.50, 0.25, 0.4, 55,   5),
  ('0122',   'Diesel oil change',       0.50, 0.25, 0.6, 55,   11),
  ('203',    'Coolant service',         0.50, 0.50, 0.8, null, null),
  ('0210',   'Coolant exchange',        2.00, 2.00, 1.0, 16,   8),
  ('0220',   'Transmission exchange',   5.00, 4.00, 1.2, 16,   8),
  ('0221',   'CVT exchange',            5.00, 4.00, 1.2, 16,   8),
  ('0240',   'Differential service',    2.00, 1.50, 0.8, 16,   2),
  ('0250',   'Power steering exchange', 1.50, 1.00, 0.5, 5,    2),
  ('B5',     'Brake fluid exchange',    1.25, 1.00, 0.7, 5,    1),
  ('310-2',  'Evaporator cleaning',     2.00, 1.00, 0.4, null, null),
  ('312',    'Cabin odor treatment',    1.00, 1.00, 0.2, null, null),
  ('410-1',  'Battery service',         1.00, 0.50, 0.2, null, null);
-- On the makers' own parts the makers pay.
insert into seed.service values
  ('FM105', 'Motorcraft oil change', 0.50, 0.25, 0.4), ('FM505', 'Motorcraft filter',  0.50, 0.50, 0.1),
  ('FM205', 'Motorcraft coolant',    1.00, 1.00, 0.8), ('GD405', 'ACDelco treatment', 1.00, 0.50, 0.2),
  ('GD105', 'ACDelco oil change',    0.50, 0.25, 0.4), ('GD505', 'ACDelco filter',    0.50, 0.50, 0.1),
  ('GD205', 'ACDelco coolant',       1.00, 1.00, 0.8);

-- Blades, filters and bulbs come in series.
insert into seed.product (part_no, description, category, size, case_qty, price, monthly, peak)
select 'WB-' || n, 'Wiper blade, beam', 'Wipers', n || ' in', 10, 7.40 + n * 0.11, 4, 11
from generate_series(13, 28) n
union all
select 'WC-' || n, 'Wiper blade, conventional', 'Wipers', n || ' in', 10, 3.60 + n * 0.07, 3, 11
from generate_series(11, 26) n
union all
select 'WR-' || n, 'Wiper blade, rear', 'Wipers', n || ' in', 10, 5.90 + n * 0.08, 2, 11 from generate_series(10, 16) n;

insert into seed.product (part_no, description, category, size, case_qty, price, monthly)
select 'F-' || 2100 + n, 'Oil filter, ' || case when n % 4 = 0 then 'cartridge' else 'spin-on' end, 'Filters',
       2.6 + n % 5 * 0.2 || ' × ' || 2.9 + n % 7 * 0.3 || ' in', 12, 3.10 + n % 9 * 0.45, 8
from generate_series(1, 40) n
union all
select 'A-' || 3100 + n, 'Engine air filter', 'Filters', 8 + n % 6 || ' × ' || 5 + n % 5 || ' in', 6, 7.20 + n % 8 * 0.85, 3
from generate_series(1, 32) n
union all
select 'C-' || 4100 + n, 'Cabin air filter' || case when n % 3 = 0 then ', charcoal' else '' end, 'Filters',
       7 + n % 5 || ' × ' || 7 + n % 4 || ' in', 6, 6.80 + n % 7 * 0.95, 4
from generate_series(1, 34) n
union all
select type, 'Bulb, ' || place, 'Electrical', 'type ' || type, 10, price, 2
from (values ('9005', 'high beam', 6.90), ('9006', 'low beam', 6.90), ('H7', 'low beam', 7.40), ('H11', 'low beam', 7.95),
             ('1157', 'tail and stop', 1.15), ('3157', 'tail and turn', 1.35), ('7443', 'tail and stop', 1.60),
             ('194', 'side marker', 0.70), ('921', 'backup', 0.95)) b (type, place, price);

-- Parts that the maker bills: whole cases, no price on the paper.
insert into seed.product (part_no, description, category, size, case_qty, price, monthly, oem, make)
select m.prefix || 100 * p.n + 5, p.description, 'OEM', p.size, p.case_qty, p.price, p.monthly, m.oem, m.make
from (values ('FM', 'Motorcraft', 'Ford'), ('GD', 'ACDelco', 'Chevrolet')) m (prefix, oem, make),
     (values (1, 'Engine oil, factory fill', '1 qt', 12, 5.60, 14), (2, 'Coolant, factory fill', '1 gal', 6, 19.40, 5),
             (3, 'Transmission fluid, factory fill', '1 qt', 12, 8.10, 9), (4, 'Fuel system treatment', '12 oz', 12, 7.70, 9),
             (5, 'Oil filter, factory fit', 'each', 12, 5.10, 16), (6, 'Cabin filter, factory fit', 'each', 6, 14.30, 4),
             (7, 'Brake fluid, factory fill', '12 oz', 12, 5.30, 5),
             (8, 'Rear axle fluid, factory fill', '1 qt', 12, 14.90, 3)) p (n, description, size, case_qty, price, monthly)
union all
select 'OX' || 100 * n + 5, description, 'OEM', size, case_qty, price, monthly, 'OEM', null
from (values (1, 'CVT fluid, maker approved', '1 qt', 12, 13.80, 7), (2, 'Blue coolant, maker approved', '1 gal', 6, 21.20, 4),
             (3, 'Hybrid oil 0W-16, maker approved', '1 qt', 12, 7.95, 9)) p (n, description, size, case_qty, price, monthly);

-- Never on a van: asked for when a store needs one. Machines and give-aways are no product either.
insert into seed.product (part_no, description, category, size, price, special_order, kind) values
  ('X-110', 'Radiator pressure tester', 'Tools', 'kit', 148.00, true, 'product'),
  ('X-120', 'Refractometer, coolant and battery', 'Tools', 'each', 39.50, true, 'product'),
  ('X-130', 'Brake fluid moisture tester', 'Tools', 'each', 27.80, true, 'product'),
  ('X-140', 'Drum pump, stainless', 'Tools', 'each', 212.00, true, 'product'),
  ('X-150', 'Transmission fluid, heavy duty', 'Tools', '55 gal', 1180.00, true, 'product'),
  ('X-160', 'Exchange machine adapter, late models', 'Tools', 'each', 64.00, true, 'product'),
  ('M-TX4', 'Transmission fluid exchange machine', 'Equipment', 'each', 2950.00, false, 'equipment'),
  ('M-CX2', 'Coolant exchange machine', 'Equipment', 'each', 1875.00, false, 'equipment'),
  ('M-BF1', 'Brake fluid exchange machine', 'Equipment', 'each', 1240.00, false, 'equipment'),
  ('M-FR3', 'Fuel rail service tool', 'Equipment', 'each', 385.00, false, 'equipment'),
  ('M-PS1', 'Power steering exchange machine', 'Equipment', 'each', 1090.00, false, 'equipment'),
  ('P-01', 'KX counter display', 'Promotion', 'each', 24.00, false, 'promo'),
  ('P-02', 'Oil change reminder stickers', 'Promotion', 'roll of 500', 18.50, false, 'promo'),
  ('P-03', 'KX cap', 'Promotion', 'each', 7.25, false, 'promo'),
  ('P-04', 'Floor mats, paper', 'Promotion', 'box of 500', 41.00, false, 'promo');

-- Kits, with what the master sheet says is in them. The import reads the same parts out of these words, so a workbook that was exported
-- and comes back changes nothing.
insert into seed.product (part_no, part_short, description, category, size, case_qty, price, monthly) values
  ('KT-100', null,   'Oil and coolant service kit',  'Kits', 'kit', 6, 27.00, 5),
  ('KT-110', null,   'Fuel system service kit',      'Kits', 'kit', 6, 33.50, 8),
  ('KT-120', null,   'Transmission service kit',     'Kits', 'kit', 6, 16.00, 7),
  ('KT-130', null,   'Power steering service kit',   'Kits', 'kit', 6, 11.80, 4),
  ('KT-140', null,   'Cabin refresh kit',            'Kits', 'kit', 6, 19.80, 5),
  ('KT-150', null,   'Battery care kit',             'Kits', 'kit', 6, 15.40, 4),
  ('510',    '0510', 'Winter kit, light duty',       'Kits', 'kit', 6, 14.90, 3),
  ('520',    '0520', 'Winter kit, diesel',           'Kits', 'kit', 6, 26.30, 2);
insert into seed.service values
  ('KT-100', 'Oil and coolant package', 3.00, 2.00, 0.9), ('KT-110', 'Fuel system package', 5.00, 4.00, 1.0),
  ('KT-120', 'Transmission package', 2.00, 2.00, 0.5), ('KT-140', 'Cabin refresh package', 2.00, 2.00, 0.5);

create table seed.kit (part_no text primary key, contains text);
insert into seed.kit values
  ('KT-100', '(2) 115 203'), ('KT-110', 'K7-5 K9-1 K9-4'), ('KT-120', '221 222'), ('KT-130', '(2) 251'), ('KT-140', '310-2 312'),
  ('KT-150', '410-1 411'), ('510', '205 411'), ('520', 'K12-32 205 411');

insert into rn_products (id, distributor_id, part_no, part_short, description, category, size, size_oz, case_qty, oem, special_order, kind, report_as,
                         is_kit, contains_raw)
select seed.id('product ' || p.part_no), seed.id(1), p.part_no, p.part_short, p.description, p.category, p.size,
       substring(p.size from '^([0-9]+) oz$')::numeric, p.case_qty, p.oem, p.special_order, p.kind,
       case when p.part_no in ('0220', '0221', '221', '222') then 'Transmission service'
            when p.part_no in ('K7-16', 'K9-1', 'KT-110') then 'Fuel system service' end, k.part_no is not null, k.contains
from seed.product p left join seed.kit k using (part_no)
order by p.sort;

insert into rn_product_components (distributor_id, parent_id, component_part_no, qty, position, resolved_id)
select seed.id(1), seed.id('product ' || k.part_no), c.part_no, coalesce(substring(k.contains from '^\((\d+)\)')::integer, 1), c.place - 1,
       seed.id('product ' || c.part_no)
from seed.kit k, string_to_table(regexp_replace(k.contains, '^\(\d+\) ', ''), ' ') with ordinality c (part_no, place);

-- Every store pays one of three lists. Prices went up half a year ago, and a few more change with the next month.
insert into rn_price_lists (id, distributor_id, name, oem, source_sheet, imported_at) values
  (seed.id(501), seed.id(1), 'Standard', false, 'Standard', seed.ago(150)),
  (seed.id(502), seed.id(1), 'Fleet', false, 'Fleet', seed.ago(150)),
  (seed.id(503), seed.id(1), 'Group A', true, 'Group A', seed.ago(150));
update rn_distributor_settings set equipment_price_list_id = seed.id(501) where distributor_id = seed.id(1);

insert into rn_price_list_items (distributor_id, price_list_id, product_id, effective_from, price, price_source, advisor_spiff, tech_spiff, incentive)
select seed.id(1), seed.id(l.list), seed.id('product ' || p.part_no), d.effective_from, round(p.price * l.share * d.share, 2),
       case when p.oem is not null then 'oem' else d.source end, case when l.list = 503 then v.advisor end, case when l.list = 503 then v.tech end,
       case when p.oem is not null then 0.50 end
from seed.product p
left join seed.service v using (part_no)
cross join seed.clock
cross join (values (501, 1.00), (502, 0.93), (503, 0.96)) l (list, share)
cross join lateral (values
  (date '1900-01-01', 0.96, 'master', 1),
  ((date_trunc('month', today) - interval '5 months')::date, 1.00, 'master', 0.8),
  ((date_trunc('month', today) + interval '1 month')::date, 1.03, 'manual', 0.06)) d (effective_from, share, source, part)
where seed.dice('price ' || p.part_no) < d.part
  -- Machines and give-aways have one price for everybody.
  and (l.list = 501 or p.kind = 'product');

-- Liv's territory carries only the first.
insert into rn_territory_price_lists (distributor_id, territory_id, price_list_id, created_by)
values (seed.id(1), seed.id(132), seed.id(501), seed.id(201));
