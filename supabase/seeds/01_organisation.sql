-- Marsh Supply, the distributor to look around in: its people, a year of work behind them, and what waits today. Dates are told from today
-- and every choice comes out of a hash, so the data is the same each time. No login has a password: whoever starts the service sets them.

-- Helpers and working tables of these files; the last one drops them.
create schema seed;
-- Every query here runs once: compiling them takes longer than they do. What triggers ask is planned once, and not for each row.
set local jit = off;
set local plan_cache_mode = force_generic_plan;

-- Keys that a person recognises: territory 12 is …000000000112. What these files do not name carries a hash.
create function seed.id(n integer) returns uuid language sql immutable as $$
  select ('00000000-0000-4000-8000-' || lpad(n::text, 12, '0'))::uuid $$;
create function seed.id(words text) returns uuid language sql immutable as $$
  select ('00000000-0000-4000-8000-' || left(md5(words), 12))::uuid $$;

-- A number from 0 up to 1, always the same for the same words.
create function seed.dice(words text) returns float language sql immutable as $$
  select ('x' || left(md5(words), 8))::bit(32)::bigint / 4294967296.0 $$;
create function seed.pick(choices text[], words text) returns text language sql immutable as $$
  select choices[1 + floor(seed.dice(words) * cardinality(choices))::integer] $$;

-- Moments: so many days ago, and an hour of the day where the distributor is.
create function seed.ago(days numeric) returns timestamptz language sql stable as $$ select now() - days * interval '1 day' $$;
create function seed.at(day date, hour time) returns timestamptz language sql immutable as $$
  select (day + hour) at time zone 'America/Denver' $$;

insert into distributors (id, name) values (seed.id(1), 'Marsh Supply');
insert into territories (id, distributor_id, name)
select seed.id(100 + name::integer), seed.id(1), name from unnest('{01,05,12,32}'::text[]) name;

-- The people, a login for every role. 301 is the store Alder Ford, 309 a dealership of the group that Bea buys for.
create table seed.person as
select seed.id(n) as id, name, role, seed.id(100 + territory) as territory_id, seed.id(store) as dealer_id,
       lower(name) || case when store is null then '@marsh.example' else '@example.com' end as email
from (values
  (201, 'Ann', 'distributor_admin', null::integer, null::integer),
  (202, 'Sam', 'sales_manager', null, null),
  (203, 'Rae', 'fieldhand', 12, null),
  (204, 'Dee', 'driver', null, null),
  (205, 'Pat', 'parts', 12, 301),
  (206, 'Gil', 'warehouse_manager', null, null),
  (207, 'Hal', 'warehouse_manager', null, null),
  (208, 'Joy', 'fieldhand', 1, null),
  (209, 'Ned', 'fieldhand', 5, null),
  (210, 'Liv', 'fieldhand', 32, null),
  (211, 'Bea', 'manager', 12, 309),
  (212, 'Cal', 'advisor', 12, 309),
  (213, 'Ida', 'super_admin', null, null),
  (214, 'Max', 'admin', null, null)) p (n, name, role, territory, store);

insert into auth.users (id, instance_id, aud, role, email, email_confirmed_at, raw_app_meta_data, raw_user_meta_data, created_at, updated_at)
select id, '00000000-0000-0000-0000-000000000000', 'authenticated', 'authenticated', email, now(),
       '{"provider": "email", "providers": ["email"]}', '{}', now(), now()
from seed.person;

insert into profiles (id, name, email, role, distributor_id, territory_id, dealer_id, emp_id)
select id, name, email, role, seed.id(1), territory_id, dealer_id, case when dealer_id is null then 'M' || right(id::text, 3) end
from seed.person;

-- The distributor is set up the way Ann does it on her first day: grants, account types, token values and the numbering come with it.
select set_config('request.jwt.claims', jsonb_build_object('sub', seed.id(201))::text, true);
select rn_setup_distributor('MS', 'America/Denver', 5);
select set_config('request.jwt.claims', '', true);

-- Reps call on weekdays. On a Saturday or Sunday the plan goes on from Monday, and Monday's calls are being made ahead. On a Monday ten weeks
-- ago the reps got their tablets: since then vans are counted, payouts entered here, and customers sign on the screen.
create table seed.clock as
select today, today + case extract(isodow from today) when 6 then 2 when 7 then 1 else 0 end::integer as base, week, week - 67 as tablets
from private.today(seed.id(1)) today, private.pay_week(today, seed.id(1)) week;

-- The weekday that lies so many weekdays back; 0 is today, -1 the next one.
create function seed.day(back integer) returns date language sql stable as $$
  select case back when 0 then today else base - back - 2 * floor((back + 5 - extract(isodow from base)) / 5)::integer end from seed.clock $$;

update rn_distributor_settings set
  legal_name = 'Marsh Supply Company', address = '418 Canal Loop', city = 'Provo', state = 'UT', postal_code = '84601', phone = '(801) 555-0110',
  supplier_no = '00417', signatory_name = 'Ann Whitlow', signatory_title = 'Operations', warehouse_email = 'warehouse@marsh.example',
  periods_began_on = clock.week - 370, spiff_approval = true, short_van_allowance = 2, quota_oem_reward = 'A long weekend for two'
from seed.clock
where distributor_id = seed.id(1);

insert into rn_territory_settings (territory_id, distributor_id, delivery_mode, salesperson, van_no)
values (seed.id(101), seed.id(1), 'none', 'Joy Castell', '3'), (seed.id(105), seed.id(1), 'rep_orders', 'Ned Pruett', '4'),
       (seed.id(112), seed.id(1), 'rep_orders', 'Rae Fenwick', '7'), (seed.id(132), seed.id(1), 'none', 'Liv Aldous', '9');

-- Sam oversees two territories; Bea buys for every store of her group.
insert into account_groups (id, distributor_id, name) values (seed.id(401), seed.id(1), 'Thistledown Auto Group');
insert into role_assignments (person_id, person_name, role, scope_kind, scope_id, distributor_id, starts_on)
select seed.id(p.n), p.name, p.role, p.kind, seed.id(p.scope), seed.id(1), today - 400
from seed.clock, (values (202, 'Sam', 'sales_manager', 'territory', 105), (202, 'Sam', 'sales_manager', 'territory', 112),
                         (211, 'Bea', 'manager', 'group', 401)) p (n, name, role, kind, scope);

insert into rn_shop_cards (distributor_id, slot, title, body, link_url, link_label) values
  (seed.id(1), 'newsletter', 'Wipers sell when somebody looks',
   E'A blade checked at the write-up is a blade sold.\n\nAsk your rep for the counter display, and to look after your machines.', null, null),
  (seed.id(1), 'feature', 'KX fuel system service', E'Three bottles, one visit, a smoother idle.\n\nYour technicians earn on every one.',
   'https://marsh.example/fuel-system', 'Read how it works');
