-- What else stands on the calendars, and the weekly check-in of every territory.

insert into rn_calendar_events (id, distributor_id, title, note, from_date, to_date, territory_ids, repeat, repeat_until, created_by, created_by_name)
select seed.id(850 + e.n), seed.id(1), e.title, e.note, e.first, e.last, e.territories, e.repeat, e.until, seed.id(201), 'Ann'
from seed.clock
cross join lateral (select base - extract(isodow from base)::integer - 55 as monday,
                           (date_trunc('month', today) + interval '1 month')::date as first) d
cross join lateral (values
  (1, 'Sales meeting', 'Warehouse, 7:30. Bring last week''s lost sales.', monday, monday, null, 'biweekly', monday + 350),
  (2, 'Price sheet changes', 'New prices print by themselves from this day on.', d.first, d.first, null, null, null),
  (3, 'Machine clinic', 'The technician rides along.', seed.day(-6), seed.day(-7), array[seed.id(112), seed.id(105)], null, null))
  e (n, title, note, first, last, territories, repeat, until);

insert into rn_calendar_notes (id, distributor_id, territory_id, day, body, created_by, created_by_name, created_at, updated_at)
select seed.id(860 + n.n), seed.id(1), seed.id(100 + territory), seed.day(back), body, r.id, r.name, seed.ago(2), seed.ago(2)
from (values (1, 12, 0, 'Fuel up before Spanish Fork'), (2, 12, -2, 'Van service at 4'), (3, 5, -1, 'Road works in the canyon'),
             (4, 12, 6, 'Ran out of B7 by noon')) n (n, territory, back, body)
join seed.rep r using (territory);

-- A sheet a week and territory for the past year. Liv's last one is still missing, and of this week's only Rae's is begun.
create table seed.sheet as
select seed.id('sheet ' || territory || ' ' || k) as id, r.id as rep, territory, week - 7 * k as week, k,
       seed.dice('sheet ' || territory || ' ' || k)::numeric as luck, case when k > 0 then seed.at(week - 7 * k, '17:45') end as submitted
from seed.clock, seed.rep r, generate_series(0, 52) k
where case k when 0 then territory = 12 when 1 then territory <> 32 else true end;

insert into rn_week_checkins (id, distributor_id, territory_id, week_ending, ending_mileage, exp_rings, exp_auto, exp_travel, exp_gas, notes,
  submitted_at, submitted_by, updated_at)
select s.id, seed.id(1), seed.id(100 + territory), week, case when k > 0 then 61000 + territory * 700 + (52 - k) * 410 + floor(90 * luck) end,
       (select sum(paid) from rn_spiff_lines l join rn_spiff_runs r on r.id = l.run_id
        where l.territory_id = seed.id(100 + territory) and r.week_ending = week and method = 'cash'),
       case when luck > 0.9 then round(300 * luck, 2) end, case when territory in (5, 32) and luck < 0.3 then 118.40 end,
       case when k > 0 then round(55 + 60 * luck, 2) end, case when luck between 0.5 and 0.56 then 'New tires are due next month.' end,
       submitted, case when k > 0 then rep end, coalesce(submitted, seed.ago(0.1))
from seed.sheet s;

insert into rn_week_checkin_items (id, distributor_id, checkin_id, description, amount)
select seed.id('item ' || id), seed.id(1), id, seed.pick('{Car wash,Parking,Copies,Hose for the fluid pump,Shelf labels}', 'item ' || id),
       round(6 + 30 * luck, 2)
from seed.sheet where luck > 0.6 and k > 0;
