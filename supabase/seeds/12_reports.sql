-- What the reports reach back to: two years of Runsheets before the documents of this system, quotas, and what the stores add themselves.

-- Whose Runsheets there are. Most reps put them away with a store's first document, some kept both until the tablets came. One dealer stopped
-- buying last year, and one closed before it got an account.
create table seed.dealer as
select d.*, lpad(territory::text, 2, '0') as code, seed.id(100 + territory) as territory_id, case when n < 380 then seed.id(n) end as account_id,
       (date_trunc('month', today) - interval '3 years')::date as since, monthly
from seed.clock
cross join lateral (
  select s.n, s.n as shelf, s.name, s.territory, s.make, s.weeks, p.opened,
         case when seed.dice('both ' || s.n) < 0.25 then tablets else p.opened end as ended, null::date as gone
  from seed.store s join (select store, min(day) as opened from seed.paper group by store) p on p.store = s.n
  where seed.dice('runsheet ' || s.n) < 0.85
  union all
  select n, shelf, name, territory, null, 4, gone, gone, gone
  from (values (319, 316, 'Wren Street Auto', 12, (date_trunc('year', today) - interval '5 months')::date),
               (390, 334, 'Rimrock Body & Paint', 1, tablets)) d (n, shelf, name, territory, gone)
) d
join (select store, sum(price * uses * 4 / cycle) as monthly from seed.shelf group by store) m on m.store = d.shelf;

-- The calls on them, growing into what the store buys now. Where there is a document already, the sheet says the same.
insert into rn_history_visits (distributor_id, territory_code, territory_id, dealer_name, account_id, visit_date, units, cost, cost_incentive)
select seed.id(1), code, territory_id, name, account_id, day, round(cost / 9), cost, billed
from seed.dealer d
cross join lateral (
  select day, cost, round(cost * 1.08, 2) as billed
  from generate_series(1, 156 / weeks) k
  cross join lateral (select opened - 7 * weeks * k as day) c
  cross join lateral (select round((monthly * weeks / 4.3 * (0.7 + 0.3 * (day - since) / 730)
                                    * (0.75 + 0.5 * seed.dice('past ' || n || day)))::numeric, 2) as cost) m
  where day >= since
  union all
  select doc_date, cost_total, billed_total from rn_invoice_summary i
  where i.account_id = d.account_id and doc_date < ended and kind = 'product' and status = 'signed'
) c
order by code, name, day;

insert into rn_history_months (distributor_id, territory_code, territory_id, dealer_name, account_id, year, month, visits, units, cost,
  cost_incentive, segment, manufacturer, dealer_group)
select seed.id(1), code, d.territory_id, name, d.account_id, extract(year from visit_date), extract(month from visit_date), count(*), sum(units),
       sum(cost), sum(cost_incentive), case when make is null or n = 301 then 'independent' else 'dealership' end, make,
       case when name ~ '^Thistledown' then 'Thistledown Auto Group' end
from seed.dealer d join rn_history_visits on dealer_name = name
group by n, code, d.territory_id, name, d.account_id, make, 6, 7 order by code, name, 6, 7;

-- What the dealers say they sold of each service up to last month, and at what price. A new year opens with its first month.
insert into rn_history_products (distributor_id, territory_code, territory_id, dealer_name, account_id, year, product_code, product_name, monthly,
  total, price, units, unit_cost)
with sold as (
  select d.n, extract(year from month)::integer as year, extract(month from month) as month, l.part_no,
         round(l.uses * 4 / l.cycle * v.per_container * (0.8 + 0.1 * (month::date - since) / 365) * (0.6 + 0.8 * luck))::numeric as units
  from seed.clock
  cross join seed.dealer d
  join seed.shelf l on l.store = d.shelf
  join seed.service v using (part_no)
  cross join lateral generate_series(date_trunc('month', since), coalesce(gone, greatest(date_trunc('month', today) - interval '1 month',
                                                                                         date_trunc('year', today))), interval '1 month') month
  cross join lateral (select seed.dice(d.n || l.part_no || month::date) as luck) x
), priced as (
  select part_no, v.label, c.cost, round((c.cost + v.advisor + v.tech) * 1.67 + v.hours * 118, 2) as price
  from seed.service v join seed.product p using (part_no)
  cross join lateral (select round(p.price / v.per_container, 2) as cost) c
)
select seed.id(1), code, territory_id, name, account_id, y.year, y.part_no, p.label, array_agg(coalesce(s.units, 0) * p.price order by k),
       sum(s.units) * p.price, p.price, sum(s.units), p.cost
from (select distinct n, year, part_no from sold) y
join seed.dealer using (n)
join priced p using (part_no)
cross join generate_series(1, 12) k
left join sold s on s.n = y.n and s.part_no = y.part_no and s.year = y.year and s.month = k
group by y.n, code, territory_id, name, account_id, y.year, y.part_no, p.label, p.price, p.cost having sum(s.units) > 0
order by y.n, y.year, y.part_no;

-- On their first day the tablets were only tried: what was written on them that day counts as tests.
update rn_invoices set is_test = true from seed.clock where distributor_id = seed.id(1) and doc_date = tablets;

-- Goals for the present fiscal year and the last one. Liv's territory has yet to be given any.
insert into rn_sales_plans (id, distributor_id, territory_id, fiscal_year, first_week_ending, quota, bonus_quota, oem_quota, oem_year_reward)
select seed.id('goal ' || t.name || ago), seed.id(1), t.id, fiscal, opening + (12 - extract(dow from opening)::integer) % 7,
       round(goal, -3), round(goal * 1.12, -3), round(goal * 0.024, -2), quota_oem_reward
from seed.clock
cross join generate_series(0, 1) ago
cross join lateral (select extract(year from today + 61)::integer - ago as fiscal) f
cross join lateral (select make_date(fiscal - 1, 11, 1) as opening) o
join territories t on t.distributor_id = seed.id(1) and t.name <> '32'
join rn_distributor_settings s on s.distributor_id = t.distributor_id
cross join lateral (select sum(cost_total) * (1 + 0.08 * seed.dice('quota ' || t.name) - 0.04 * ago)::numeric as goal
                    from rn_invoice_summary where territory_id = t.id and status = 'signed' and kind <> 'oem') g;

-- The weeks that the old tracking workbooks speak for: those before there were documents. Ned went on with his until three weeks ago, two weeks
-- to an entry. Rae typed two figures over what the documents say.
create table seed.net as
select territory_id, week_ending, sum(cost_total) as net from rn_invoice_summary
where distributor_id = seed.id(1) and status = 'signed' and kind <> 'oem' group by 1, 2;
insert into rn_sales_weeks (id, distributor_id, territory_id, week_ending, sales, oem_sales, source)
select seed.id('week ' || p.territory_id || day), seed.id(1), p.territory_id, day,
       coalesce((select sum(net) from seed.net where ned and net.territory_id = p.territory_id and week_ending in (day - 7, day) and day > week - 350),
                round(p.quota / 52 * luck * case when ned then 2 else 1 end, 2)),
       round(p.oem_quota / 52 * luck, 2), 'import'
from seed.clock, rn_sales_plans p
cross join lateral generate_series(0, p.weeks - 1) k
cross join lateral (select p.first_week_ending + 7 * k as day, p.territory_id = seed.id(105) as ned) d
cross join lateral (select 0.7 + 0.5 * seed.dice('week ' || p.territory_id || day)::numeric as luck) l
where p.distributor_id = seed.id(1) and case when ned then day <= week - 21 and k % 2 = 1 else day <= week - 364 end;
insert into rn_sales_weeks (id, distributor_id, territory_id, week_ending, sales, oem_sales, source)
select seed.id('typed ' || ago), seed.id(1), territory_id, week_ending, case ago when 14 then round(net + 180, -2) end,
       case ago when 28 then 640 end, 'typed'
from seed.clock, unnest('{14,28}'::integer[]) ago, seed.net where territory_id = seed.id(112) and week_ending = week - ago;

insert into rn_report_groups (id, distributor_id, name, members, created_by)
select seed.id('group ' || g.name), seed.id(1), g.name, array_agg(d.code || '|' || d.name order by d.name), seed.id(202)
from seed.dealer d join (values ('Thistledown stores', '^Thistledown'), ('Quick lubes', 'Lube$')) g (name, pattern) on d.name ~ g.pattern
group by g.name;
insert into rn_history_price_adjust (id, distributor_id, territory_code, dealer_name, product_code, year, service_price, cost, markup, labor_hours,
  labor_rate, note, adjusted_by, adjusted_at)
select seed.id('price ' || id), distributor_id, territory_code, dealer_name, product_code, year, round(price * 0.9, 2), unit_cost, 0.67, 0.5, 118,
       'The sheet counted parts twice', seed.id(203), seed.ago(9)
from seed.clock, rn_history_products
where (account_id, product_code) in ((seed.id(301), 'K7-16'), (seed.id(309), 'KT-110')) and year >= extract(year from today) - 1;

-- Stores count their own customer-pay repair orders, a month at a time or from call to call, and forget some.
insert into rn_shop_cpro (id, distributor_id, account_id, from_date, to_date, ro_count)
select seed.id('orders ' || n || first), seed.id(1), seed.id(n), first, last,
       round(usual * (last - first + 1) / 30 * (0.85 + 0.3 * seed.dice('orders ' || n || first)))
from seed.clock
cross join (values (301, 460), (309, 620), (325, 510)) s (n, usual)
cross join lateral (select (date_trunc('month', today) - interval '1 month')::date as lately) m
cross join lateral (
  select (lately - k * interval '1 month')::date as first, (lately - (k - 1) * interval '1 month')::date - 1 as last
  from generate_series(1, 10) k where n <> 309 or k <> 4
  union all
  select day, least(day + 6, today - 1) from generate_series(0, 70, 7) k, lateral (select lately + k as day) d where day < today and n = 301
) r;
insert into rn_shop_settings (account_id, distributor_id, labor_cost, updated_by) values (seed.id(301), seed.id(1), 38.50, seed.id(205));

-- Prices of services move as well. The stores' labor rates went up half a year ago, and the stores have changed some figures themselves.
insert into rn_line_prices
select r.* from seed.clock, rn_line_prices p, jsonb_populate_record(p, jsonb_build_object('effective_from', today - 170, 'written_on', today - 170)) r
where p.distributor_id = seed.id(1) and p.effective_from = '1900-01-01' and seed.dice('dearer ' || p.account_id) < 0.6;
update rn_line_prices p set account_labor_rate = account_labor_rate - 8
where effective_from = '1900-01-01'
  and exists (select from rn_line_prices n where n.account_id = p.account_id and n.part_no = p.part_no and n.effective_from > p.effective_from);
select set_config('request.jwt.claims', jsonb_build_object('sub', p.id)::text, true),
       rn_my_account_line_set(l.part_no, null, null, l.labor_time + 0.1, null, round(f.retail_parts * 1.1) - 0.05, today - ago)
from seed.clock
cross join (values ('Pat', 2, 60), ('Pat', 4, 0), ('Bea', 3, 25)) c (name, nth, ago)
join seed.person p using (name)
join (select *, row_number() over (partition by account_id order by sort) as nth from rn_account_products where labor_time is not null) l
  on l.account_id = p.dealer_id and l.nth = c.nth
join rn_account_pricing f on f.account_id = l.account_id and f.part_no = l.part_no;
select set_config('request.jwt.claims', '', true);
