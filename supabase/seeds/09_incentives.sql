-- What the stores' people earn: the grid they are counted in, and the weekly payouts since the reps enter them here.

-- The stores that have a grid. A rebate goes to the store itself, and two have yet to choose how they count.
create table seed.grid as
select s.n as store, s.make, a.spiff_mode is not distinct from 'band' as by_amount, a.spiff_pay_technician is not null as card_only
from seed.store s join rn_account_settings a on a.account_id = seed.id(s.n)
where s.parts > 0 and a.spiff_mode is distinct from 'rebate' and s.n not in (305, 338);

-- What is counted in them, and in which column: one a service, or one for all services of the same amount.
create table seed.counted as
select g.store, staff_group, l.part_no, l.sort as place, rate, payout_type,
       case when by_amount then rate || ' ' || payout_type else part_no end as what,
       case when not by_amount then seed.id('product ' || part_no) end as product_id
from seed.grid g
join seed.shelf l using (store)
join seed.service v using (part_no)
cross join lateral (select case left(part_no, 2) when 'FM' then 'Ford' when 'GD' then 'GM' else 'Spiff' end as payout_type) m
cross join lateral (values ('advisor', v.advisor), ('technician', v.tech)) e (staff_group, rate);

insert into rn_account_spiff_columns (id, distributor_id, account_id, staff_group, ord, rate, kind, colour, payout_type, label, locked, product_id,
  created_at)
select seed.id('column ' || store || staff_group || what), seed.id(1), seed.id(store), staff_group,
       row_number() over (partition by store, staff_group order by place) - 1, rate, kind, colour, payout_type, label, locked, product_id,
       seed.ago(70)
from (
  select store, staff_group, what, min(place) as place, rate, 'incentive' as kind, null as colour, payout_type,
         case when (store, what) = (301, 'K7-5') then 'Injectors' end as label, false as locked, product_id
  from seed.counted group by store, staff_group, what, rate, payout_type, product_id
  union all
  select g.store, 'technician', t.colour, place, r.unit_value, 'token', t.colour, r.payout_type, t.label, t.locked, null
  from seed.grid g
  join (values (-4, 'black', 'BLK/PLT', true, ''), (-3, 'orange', 'ORG/GRN', true, ''), (-2, 'red', 'Ford tok', false, 'Ford'),
               (-1, 'blue', 'GM tok', false, 'Chevrolet|GMC')) t (place, colour, label, locked, make) on coalesce(g.make, '') ~ t.make
  cross join lateral (select * from rn_spiff_rates r where r.colour = t.colour and distributor_id = seed.id(1)
                        and (account_id is null or account_id = seed.id(g.store)) order by account_id limit 1) r
) c;

-- On each call the rep counts the services that the goods of the call before were used for, and hands out tokens. So a store is paid what its
-- documents collected, and the last document's share is still in the pot. The makers pay for their own parts and tokens.
create table seed.payout as
with paid as (
  select c.id as call, lag(c.id) over (partition by c.store order by c.at) as before, c.store, c.day, c.state
  from seed.call c join seed.clock on c.day >= tablets where not c.missed and not c.no_sale and c.store < 380
), used as (
  select p.call, p.store, p.day, l.part_no, l.qty * v.per_container as qty, l.qty * l.incentive as collected
  from paid p join seed.line l on l.call = p.before and l.qty > 0 join seed.service v using (part_no)
  where p.state <> 'counting'
)
select call, store, day, staff_group, what, 'service' as paid_for, payout_type, 'card' as method, null as colour, product_id, rate, sum(qty) as qty
from used join seed.counted using (store, part_no)
group by call, store, day, staff_group, what, payout_type, product_id, rate
union all
select p.call, p.store, p.day, 'technician', c.colour, 'token', c.payout_type, r.method, c.colour, null, c.rate,
       (2 + floor(9 * seed.dice(p.call || c.colour)))::numeric
from paid p
join seed.grid g on g.store = p.store and not card_only and g.store % 4 > 0
join rn_account_spiff_columns c on c.account_id = seed.id(p.store) and c.kind = 'token'
join rn_spiff_rates r on r.colour = c.colour and r.distributor_id = seed.id(1) and r.account_id is null
where p.before is not null and p.state <> 'counting'
union all
select call, store, day, null, 'rebate', 'total', 'Rebate', 'check', null, null, sum(collected), 1
from used where store = 313 group by call, store, day having sum(collected) > 0;

-- At some stores the counter staff shares what advisors earn on oil. Here and there a report pays something that the grid has no column for, and a
-- service counted too much is taken back.
update seed.payout set staff_group = 'parts', paid_for = 'total' where store % 6 = 1 and staff_group = 'advisor' and what in ('115', 'FM505', 'GD505');
update seed.payout set paid_for = 'total' where store = 307 and what = 'KT-140';
update seed.payout set qty = -1 where paid_for = 'service' and seed.dice('back ' || call || staff_group || what) < 0.03;

insert into rn_spiff_runs (id, distributor_id, account_id, run_date, week_ending, basis, source_file, period_start, period_end, created_at, updated_at)
select distinct on (call) seed.id('run ' || call), seed.id(1), seed.id(store), day, private.pay_week(day, seed.id(1)),
       case when reported then 'dms' else 'counted' end, case when reported then 'Sedge commissions ' || to_char(day, 'MM-DD') || '.xlsx' end,
       case when reported then day - 7 end, case when reported then day - 1 end, at, at
from seed.payout, seed.at(day, '17:20') at, lateral (select store = 307 as reported) r;

insert into rn_spiff_lines (id, distributor_id, run_id, account_id, employee_id, payee_name, payee_is_store, staff_group, paid_for, payout_type, method,
  funded_by, colour, product_id, column_id, qty, unit_value, earned, paid)
select seed.id('earned ' || call || coalesce(staff_group, '') || what), seed.id(1), seed.id('run ' || call), a.id, w.id, coalesce(w.name, a.name),
       case when staff_group is null then true end, staff_group, paid_for, payout_type, method,
       case when payout_type in ('Spiff', 'Rebate') then 'account' else 'oem' end, colour, case when not total then product_id end,
       case when not total then seed.id('column ' || p.store || staff_group || what) end, case when total then 1 else qty end,
       case when total then amount else rate end, amount, amount
from seed.payout p
join accounts a on a.id = seed.id(p.store)
cross join lateral (select paid_for = 'total' as total, round(qty * rate, 2) as amount) m
left join seed.worker w on w.store = p.store and w.kind = staff_group
  and w.nth = 1 + floor(w.colleagues * seed.dice('earns ' || call || staff_group || what));

-- Sedge Chevrolet no longer carries what one of its columns counts.
update rn_account_products set active = false where account_id = seed.id(307) and part_no = '116';

-- Last week and this week, technicians who began a few days before took over from whoever earned most.
create table seed.newcomer as
select distinct on (l.account_id) l.account_id, seed.id('newcomer ' || l.account_id) as id, s.name, r.week_ending, l.employee_id as before
from seed.clock,
     (values (301, 'Iris Whitby', 7), (307, 'Owen Zeller', 7), (317, 'June Xavier', 0), (325, 'Saul Whitby', 0), (340, 'Tia Zeller', 7),
             (350, 'Nils Xavier', 0)) s (n, name, ago)
join rn_spiff_lines l on l.account_id = seed.id(s.n) and l.staff_group = 'technician' and l.method = 'card'
join rn_spiff_runs r on r.id = l.run_id
where r.week_ending = week - ago
order by l.account_id, sum(l.paid) over (partition by l.account_id, l.employee_id) desc, l.employee_id;

insert into rn_account_employees (id, distributor_id, account_id, name, kind, sort, source, account_number, email, created_at)
select id, seed.id(1), account_id, name, 'technician', 9, 'manual', '9991' || lpad(floor(seed.dice('card ' || id) * 1e12)::bigint::text, 12, '0'),
       replace(lower(name), ' ', '.') || '@example.com', seed.at(week_ending - 9, '10:00')
from seed.newcomer;
update rn_spiff_lines l set employee_id = n.id, payee_name = n.name
from seed.newcomer n, rn_spiff_runs r where l.employee_id = n.before and r.id = l.run_id and r.week_ending >= n.week_ending;
update rn_account_employees e set retired_at = seed.at(week_ending - 9, '10:00') from seed.newcomer n where e.id = n.before;

-- A store that closed is still paid its last share, and one without a territory got something from a maker.
insert into rn_account_employees (id, distributor_id, account_id, name, kind, sort, account_number, created_at)
select seed.id('worker 360'), seed.id(1), seed.id(360), 'Hollis Grant', 'advisor', 0, '9990004100223177', seed.ago(60);
update rn_invoices set spiff_paid_outside_at = null where account_id = seed.id(318) and doc_date > seed.ago(180);
insert into rn_spiff_runs (id, distributor_id, account_id, run_date, week_ending, created_at, updated_at)
select seed.id('late ' || n || ago), seed.id(1), seed.id(n), least(today, week - ago), week - ago, seed.ago(ago), seed.ago(ago)
from seed.clock, unnest('{318,360}'::integer[]) n, unnest('{0,7}'::integer[]) ago;
insert into rn_spiff_lines (id, distributor_id, run_id, account_id, employee_id, payee_name, staff_group, paid_for, payout_type, method, funded_by, qty,
  unit_value, earned, paid)
select seed.id('late line ' || r.id), seed.id(1), r.id, r.account_id, e.id, e.name, 'advisor', 'total', t.type, 'check', t.pays, 1, t.amount, t.amount,
       t.amount
from (values (318, 'Spiff', 'account', 6.50), (360, 'GM', 'oem', 25.00)) t (n, type, pays, amount)
join rn_spiff_runs r on r.account_id = seed.id(t.n)
join rn_account_employees e on e.account_id = r.account_id and e.kind = 'advisor' and e.sort = 0;
