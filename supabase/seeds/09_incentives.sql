-- What the stores' people earn: the grid they are counted in, and the weekly payouts since the reps enter them here.

insert into rn_account_spiff_columns (id, distributor_id, account_id, staff_group, ord, rate, kind, colour, payout_type, label, locked, product_id,
  created_at)
select seed.id('column ' || store || staff_group || what), seed.id(1), seed.id(store), staff_group,
       row_number() over (partition by store, staff_group order by place) - 1, rate, kind, colour, payout_type, label, locked, product_id,
       seed.ago(70)
from (
  select l.store, g.staff_group, l.part_no as what, l.sort as place, g.rate, 'incentive' as kind, null as colour, 'Spiff' as payout_type,
         null as label, false as locked, seed.id('product ' || l.part_no) as product_id
  from seed.shelf l join seed.service v using (part_no)
  cross join lateral (values ('advisor', v.advisor), ('technician', v.tech)) g (staff_group, rate)
  union all
  select s.n, 'technician', colour, place, r.unit_value, 'token', colour, r.payout_type, t.label, t.locked, null
  from seed.store s
  join (values (-4, 'black', 'BLK/PLT', true, ''), (-3, 'orange', 'ORG/GRN', true, ''), (-2, 'red', 'Ford tok', false, 'Ford'),
               (-1, 'blue', 'GM tok', false, 'Chevrolet|GMC')) t (place, colour, label, locked, make) on coalesce(s.make, '') ~ t.make
  join rn_spiff_rates r using (colour)
  where s.parts > 0 and r.distributor_id = seed.id(1) and r.account_id is null
) c;

-- On each call the rep counts the services that the goods of the call before were used for, and hands out tokens. So a store is paid what its
-- documents collected, and the last document's share is still in the pot.
create table seed.payout as
with paid as (
  select c.id as call, lag(c.id) over (partition by c.store order by c.at) as before, c.store, c.day, c.state
  from seed.call c join seed.clock on c.day >= tablets where not c.missed and not c.no_sale and c.store < 380
)
select p.call, p.store, p.day, g.staff_group, l.part_no as what, l.product_id, null as colour, g.rate, l.qty * v.per_container as qty
from paid p
join seed.line l on l.call = p.before and l.qty > 0
join seed.service v using (part_no)
cross join lateral (values ('advisor', v.advisor), ('technician', v.tech)) g (staff_group, rate)
where p.state <> 'counting'
union all
select p.call, p.store, p.day, 'technician', t.colour, null, t.colour, t.worth, (2 + floor(9 * seed.dice(p.call || t.colour)))::numeric
from paid p, (values ('black', 0.50), ('orange', 0.25)) t (colour, worth)
where p.before is not null and p.state <> 'counting' and p.store % 3 = 0 and p.store % 5 > 0;

insert into rn_spiff_runs (id, distributor_id, account_id, run_date, week_ending, created_at, updated_at)
select distinct seed.id('run ' || call), seed.id(1), seed.id(store), day, private.pay_week(day, seed.id(1)), at, at
from seed.payout, seed.at(day, '17:20') at;

insert into rn_spiff_lines (id, distributor_id, run_id, account_id, employee_id, payee_name, staff_group, paid_for, payout_type, method, funded_by,
  colour, product_id, column_id, qty, unit_value, earned, paid)
select seed.id('earned ' || call || staff_group || what), seed.id(1), seed.id('run ' || call), seed.id(p.store), w.id, w.name, staff_group,
       case when colour is null then 'service' else 'token' end, 'Spiff', case when colour is null then 'card' else 'cash' end, 'account',
       colour, product_id, seed.id('column ' || p.store || staff_group || what), qty, rate, round(qty * rate, 2), round(qty * rate, 2)
from seed.payout p
join seed.worker w on w.store = p.store and w.kind = staff_group
  and w.nth = 1 + floor(w.colleagues * seed.dice('earns ' || call || staff_group || what));
