-- A year of calls, the plan they follow, and what was counted and ordered on them.

create table seed.rep as select id, name, right(territory_id::text, 2)::integer as territory from seed.person where role = 'fieldhand';

-- `back` is the weekday that the series gives the call. A rep comes a day late now and then, and some calls are missed.
create table seed.call as
select seed.id('call ' || s.n || ' ' || back) as id, s.n as store, s.territory, back, nth,
       seed.day(case when nth > 1 and luck < 0.05 then back - 1 else back end) as day,
       nth = 1 and s.now is not distinct from 'missed' or nth > 2 and luck > 0.98 as missed,
       nth > 2 and luck between 0.5 and 0.51 as no_sale,
       case when nth = 1 and s.now in ('counting', 'unsigned', 'draft', 'ordered', 'pulled') then s.now else 'done' end as state
from seed.store s
cross join lateral (
  -- Of today's calls only the ones under way have begun.
  select back, row_number() over (order by back) as nth from generate_series(s.slot, 259, 5 * s.weeks) back
  where (back > 0 or s.now = 'counting') and (back > 85 or s.now is distinct from 'retired')
) b
cross join lateral (select seed.dice('call ' || s.n || ' ' || back) as luck offset 0) l;

alter table seed.call add at timestamptz;
update seed.call c set at = case state when 'counting' then seed.ago(0.02) else seed.at(day, '08:05') + o.nth * interval '65 minutes' end
from (select id, row_number() over (partition by territory, day order by seed.dice('route ' || store)) as nth from seed.call where not missed) o
where o.id = c.id;

insert into rn_visits (id, distributor_id, account_id, territory_id, visit_date, week_ending, notes, source, status, visited_by, outcome,
  outcome_reason, created_at, updated_at)
select c.id, seed.id(1), seed.id(store), seed.id(100 + territory), day, private.pay_week(day, seed.id(1)),
       case when seed.dice('note ' || c.id) < 0.07 then seed.pick(array['Left samples with the advisors.', 'New parts manager starts next month.',
         'They want to see the brake fluid machine.', 'Shelf moved next to the parts window.', 'Come before nine.'], 'which ' || c.id) end,
       'app', case state when 'done' then 'complete' else 'open' end, r.id, case when no_sale then 'no_sale' end,
       case when no_sale then seed.pick('{Nobody available to see me,Stocked up — nothing needed,Store closed}', 'why ' || c.id) end,
       at, at + interval '20 minutes'
from seed.call c join seed.rep r using (territory)
where not missed
order by at;

-- The plan: what became of past calls, what is due today, and the next twelve weeks. Now and then somebody has moved a call by hand, and one
-- store that is not set up yet got its first call that way.
create table seed.plan as
select c.store, c.territory, seed.day(back) as day, case back when 0 then base else seed.day(back) end as rule_day,
       case when not missed then 'done' when nth = 1 then 'planned' else 'skipped' end as status, case when not missed then c.id end as visit
from seed.clock, seed.call c
union all
select n, territory, today, base, 'planned', null from seed.clock, seed.store where slot = 0 and now is distinct from 'counting'
union all
select n, territory, due + (extract(isodow from due) < 5 and seed.dice('moved ' || n || ' ' || k) < 0.04)::integer, due, 'planned', null
from seed.clock, seed.store
join rn_account_settings on account_id = seed.id(n)
cross join lateral generate_series(1, 12) k
cross join lateral (select call_anchor + 7 * weeks * k as due) d
where due <= today + 84 and now is distinct from 'retired'
union all
select 319, 12, seed.day(-3), null, 'planned', null;

insert into rn_planned_calls (id, distributor_id, territory_id, account_id, planned_on, rule_date, pinned, status, visit_id, sort, created_by,
  updated_at)
select seed.id('plan ' || store || ' ' || day), seed.id(1), seed.id(100 + territory), seed.id(store), day, rule_day, day is distinct from rule_day,
       status, visit, row_number() over (partition by territory, day order by seed.dice('route ' || store)) - 1, r.id, seed.ago(1)
from seed.plan join seed.rep r using (territory);

-- Between two counts a store uses some of each part, more in its season. The count shows it, and the order fills the shelf up again.
create table seed.count as
with used as (
  select c.id as call, c.store, c.at, c.state, l.part_no, l.par, l.lot, l.sort, l.oem,
         least(floor(greatest(luck - 0.3, 0) * 4 * l.uses * season / unit + luck * 977 - floor(luck * 977)) * unit,
               par - case when lot > 1 or bulk then lot / 2.0 else 0 end)::numeric as used
  from seed.call c
  join seed.shelf l using (store)
  cross join lateral (select seed.dice(c.id || l.part_no) as luck, case when bulk then 0.5 else 1 end as unit,
                             coalesce(1 + 0.4 * cos((extract(month from c.day) - l.peak) * pi() / 6), 1) as season offset 0) x
  where not c.missed and not c.no_sale and (not l.long or (c.nth + l.sort) % 2 = 0)
), filled as (
  select *, lot * floor(sum(used) over so_far / lot + 0.5) as put, sum(used) over so_far as gone
  from used window so_far as (partition by store, part_no order by at)
)
select call, store, part_no, par, sort, oem, state, par - gone + coalesce(lag(put) over earlier, 0) as counted,
       put - coalesce(lag(put) over earlier, 0) as ordered, null as note
from filled window earlier as (partition by store, part_no order by at);

-- The calls under way have got as far as two thirds of the shelf.
delete from seed.count c using (select store, max(sort) as length from seed.shelf group by store) s
where s.store = c.store and c.state = 'counting' and c.sort > s.length * 0.66;

-- What the driver is about to bring includes half a dozen of the oil conditioner.
update seed.count set ordered = 6, counted = par - 6 where part_no = '115' and state in ('ordered', 'pulled') and ordered > 6;

-- Every other store has once sent a part back that nobody there asked for any more. It stands on the shelf's list, put away.
insert into seed.count
select distinct on (c.store) c.id, c.store, p.part_no, 0, 99, false, c.state, qty, -qty, null
from seed.call c
join seed.product p on p.category in ('Engine', 'Air and A/C', 'Electrical', 'Steering') and p.price between 5 and 30
cross join lateral (select 1 + floor(3 * seed.dice('back ' || c.store)) as qty) q
where c.state = 'done' and not c.missed and not c.no_sale and c.nth = 2 + c.store % 9 and c.store % 2 = 0
  and not exists (select from seed.shelf l where l.store = c.store and l.part_no = p.part_no)
order by c.store, seed.dice(c.store || p.part_no);
insert into rn_account_products (id, distributor_id, account_id, part_no, product_id, par, active, sort, updated_at)
select seed.id('shelf ' || store || part_no), seed.id(1), seed.id(store), part_no, seed.id('product ' || part_no), 0, false, 99, seed.ago(30)
from seed.count where ordered < 0;

-- Two special orders were delivered on a call, and Birch Auto bought a tool.
insert into seed.count
select c.id, c.store, x.part_no, null, 98, false, c.state, null, 1, null
from (values (310, 3, 'X-120'), (325, 5, 'X-110'), (302, 2, 'M-FR3')) x (store, nth, part_no) join seed.call c using (store, nth);

-- Give-aways and write-offs go to the territory's throw-away account, once a month.
insert into seed.call
select seed.id('throw-away ' || territory || ' ' || nth), 380 + place, territory, back, nth, day, false, false, 'done', seed.at(day, '16:30')
from (values (1, 1), (2, 5), (3, 12), (4, 32)) t (place, territory), generate_series(1, 11) nth,
     lateral (select 20 * nth - 3 - place as back) b, lateral seed.day(back) day;
insert into rn_visits (id, distributor_id, account_id, territory_id, visit_date, week_ending, source, status, visited_by, created_at, updated_at)
select c.id, seed.id(1), seed.id(store), seed.id(100 + territory), day, private.pay_week(day, seed.id(1)), 'app', 'complete', r.id, at, at
from seed.call c join seed.rep r using (territory) where store between 381 and 384;
insert into seed.count
select id, store, part_no, null, place, false, state, null, 1 + floor(3 * seed.dice(id || part_no)), why
from seed.call,
     (values (1, 'K7-5', 'Samples for the advisors'), (2, 'S10', 'Got wet on the van'), (3, 'P-03', 'Service clinic')) g (place, part_no, why)
where store between 381 and 384 and seed.dice(part_no || id) < 0.7;

-- What Birch Auto's workbook told of the time before.
create table seed.told as
select seed.id('told ' || nth) as id, seed.day(260 + 10 * nth) as day from generate_series(1, 5) nth;
insert into rn_visits (id, distributor_id, account_id, territory_id, visit_date, week_ending, notes, source, status)
select id, seed.id(1), seed.id(302), seed.id(112), day, private.pay_week(day, seed.id(1)), 'imported from the runsheet', 'import', 'complete'
from seed.told;
insert into rn_visit_lines (id, distributor_id, visit_id, part_no, product_id, par_at_visit, counted, suggested, ordered, sort)
select seed.id(t.id || part_no), seed.id(1), t.id, part_no, seed.id('product ' || part_no), par, par - used, used, used, sort
from seed.told t, seed.shelf, lateral (select floor(par * seed.dice(t.id || part_no)) as used) u
where store = 302;
