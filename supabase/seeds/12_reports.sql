-- What the reports reach back to: two years of Runsheets before the calls of this system, quotas, and what the stores add themselves.

-- A dealer's old months, growing into what the store buys now.
create table seed.past as
select s.n, s.name, lpad(s.territory::text, 2, '0') as code, seed.id(100 + s.territory) as territory_id, s.make, month::date as month,
       greatest(1, round(4.3 / s.weeks))::integer as visits,
       round((u.monthly * (0.7 + 0.2 * extract(year from age(month, today - interval '3 years')))
              * (0.75 + 0.5 * seed.dice('past ' || s.n || month::date)))::numeric, 2) as cost
from seed.clock, seed.store s
join (select store, sum(price * uses * 4 / cycle) as monthly from seed.shelf group by store) u on u.store = s.n
cross join lateral generate_series(date_trunc('month', today) - interval '36 months', date_trunc('month', today) - interval '13 months',
                                   interval '1 month') month
where seed.dice('runsheet ' || s.n) < 0.85;

insert into rn_history_months (distributor_id, territory_code, territory_id, dealer_name, account_id, year, month, visits, units, cost,
  cost_incentive, segment, manufacturer, dealer_group)
select seed.id(1), code, territory_id, name, seed.id(n), extract(year from month), extract(month from month), visits, round(cost / 9), cost,
       round(cost * 1.08, 2), case when make is null or n = 301 then 'independent' else 'dealership' end, make,
       case when name ~ '^Thistledown' then 'Thistledown Auto Group' end
from seed.past order by code, name, past.month;

insert into rn_history_visits (distributor_id, territory_code, territory_id, dealer_name, account_id, visit_date, units, cost, cost_incentive)
select seed.id(1), code, territory_id, name, seed.id(n), month + 7 * v - 5, round(cost / 9 / visits), round(cost / visits, 2),
       round(cost * 1.08 / visits, 2)
from seed.past, generate_series(1, visits) v order by code, name, month, v;

-- What the dealers say they sold of each service, and at what price.
insert into rn_history_products (distributor_id, territory_code, territory_id, dealer_name, account_id, year, product_code, product_name, monthly,
  total, price, units, unit_cost)
with sold as (
  select p.n, p.code, p.territory_id, p.name, extract(year from p.month)::integer as year, p.month, part_no,
         round(l.uses * 4 / l.cycle * v.per_container * (0.6 + seed.dice(p.n || part_no || p.month)))::numeric as units
  from seed.past p join seed.shelf l on l.store = p.n join seed.service v using (part_no)
), priced as (
  select part_no, v.label, c.cost, round((c.cost + v.advisor + v.tech) * 1.67 + v.hours * 118, 2) as price
  from seed.service v join seed.product p using (part_no)
  cross join lateral (select round(p.price / v.per_container, 2) as cost) c
)
select seed.id(1), d.code, d.territory_id, d.name, seed.id(d.n), d.year, d.part_no, p.label, array_agg(coalesce(s.units, 0) * p.price order by k),
       sum(s.units) * p.price, p.price, sum(s.units), p.cost
from (select distinct n, code, territory_id, name, year, part_no from sold) d
join priced p using (part_no)
cross join generate_series(1, 12) k
left join sold s on s.n = d.n and s.part_no = d.part_no and s.month = make_date(d.year, k, 1)
group by d.n, d.code, d.territory_id, d.name, d.year, d.part_no, p.label, p.price, p.cost having sum(s.units) > 0
order by d.n, d.year, d.part_no;

-- Goals for the present fiscal year and the last one, and the weeks whose sales only the old tracking workbook knows.
insert into rn_sales_plans (id, distributor_id, territory_id, fiscal_year, first_week_ending, quota, bonus_quota, oem_quota)
select seed.id('goal ' || t.name || ago), seed.id(1), t.id, fiscal, opening + (12 - extract(dow from opening)::integer) % 7,
       round(goal, -3), round(goal * 1.12, -3), round(goal * 0.024, -2)
from seed.clock
cross join generate_series(0, 1) ago
cross join lateral (select extract(year from today + 61)::integer - ago as fiscal) f
cross join lateral (select make_date(fiscal - 1, 11, 1) as opening) o
join territories t on t.distributor_id = seed.id(1)
cross join lateral (select sum(cost_total) * (1 + 0.08 * seed.dice('quota ' || t.name) - 0.04 * ago)::numeric as goal
                    from rn_invoice_summary where territory_id = t.id and status = 'signed' and kind <> 'oem') s;
insert into rn_sales_weeks (id, distributor_id, territory_id, week_ending, sales, oem_sales, source)
select seed.id('week ' || p.territory_id || day), seed.id(1), p.territory_id, day, round(p.quota / 52 * luck, 2),
       round(p.oem_quota / 52 * luck, 2), 'import'
from seed.clock, rn_sales_plans p
cross join lateral generate_series(0, 52) k
cross join lateral (select p.first_week_ending + 7 * k as day) d
cross join lateral (select 0.7 + 0.5 * seed.dice('week ' || p.territory_id || day)::numeric as luck) l
where p.distributor_id = seed.id(1) and day <= week - 364;

insert into rn_report_groups (id, distributor_id, name, members, created_by)
select seed.id('group ' || g.name), seed.id(1), g.name, array_agg(distinct p.code || '|' || p.name), seed.id(202)
from seed.past p join (values ('Thistledown stores', '^Thistledown'), ('Quick lubes', 'Lube$')) g (name, pattern) on p.name ~ g.pattern
group by g.name;
insert into rn_history_price_adjust (id, distributor_id, territory_code, dealer_name, product_code, year, service_price, cost, markup, labor_hours,
  labor_rate, note, adjusted_by, adjusted_at)
select seed.id('price ' || id), distributor_id, territory_code, dealer_name, product_code, year, round(price * 0.9, 2), unit_cost, 0.67, 0.5, 118,
       'The sheet counted parts twice', seed.id(203), seed.ago(9)
from rn_history_products where territory_id = seed.id(112) and price > 100 order by rn_history_products.id limit 2;

-- Stores count their own customer-pay repair orders, and know what an hour costs them.
insert into rn_shop_cpro (id, distributor_id, account_id, from_date, to_date, ro_count)
select seed.id('orders ' || n || first), seed.id(1), seed.id(n), first, (first + interval '1 month')::date - 1,
       usual * (0.85 + 0.3 * seed.dice('orders ' || n || first))
from seed.clock, (values (301, 140), (309, 420)) s (n, usual), generate_series(1, 11) k,
     lateral (select (date_trunc('month', today) - k * interval '1 month')::date as first) m;
insert into rn_shop_settings (account_id, distributor_id, labor_cost, updated_by) values (seed.id(301), seed.id(1), 38.50, seed.id(205));
