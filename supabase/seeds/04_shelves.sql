-- What stands on the shelves: the parts that usually sell, the store's own maker's, and some that this one store took a liking to.
-- A long shelf is counted in two halves, one on each call; `cycle` is the number of weeks between two counts of a part.
create table seed.shelf as
with wanted as (
  select s.n as store, s.parts, s.weeks * case when s.parts > 30 then 2 else 1 end as cycle, p.*,
         p.monthly * (0.4 + volume) * (0.6 + 0.8 * taste) * case when s.make is null then 0.8 else 1.3 end as uses,
         -- Of blades and filters each store has its own sizes.
         row_number() over (partition by s.n order by p.monthly ^ 0.6 * p.price::float ^ 0.3
           * case when p.category in ('Filters', 'Wipers') then 1.7 * taste else 0.2 + taste end desc) as liked
  from (select *, seed.dice('volume ' || n) as volume from seed.store offset 0) s
  join seed.product p on p.monthly > 0 and (p.oem is null
    or p.make = replace(s.make, 'GMC', 'Chevrolet')
    or p.make is null and s.make not in ('Ford', 'Chevrolet', 'GMC')),
  lateral (select seed.dice('taste ' || s.n || p.part_no) as taste offset 0) t
)
select store, part_no, cycle, parts > 30 as long, uses * cycle / 4 as uses, price, peak, oem is not null as oem,
       -- The maker's parts come by the case; fluids in drums are used up, and counted, by the half.
       case when oem is not null then case_qty else 1 end as lot, category = 'Shop' as supply, size like '% gal' and price > 50 as bulk,
       row_number() over (partition by store order by array_position(
         '{OEM,Engine,Fuel system,Cooling,Transmission,Driveline,Steering,Brakes,Air and A/C,Electrical,Kits,Filters,Wipers,Shop}',
         category), sort) as sort
from wanted where liked <= parts;

-- Stock levels last for a busy stretch between two calls, in numbers that a person would choose.
alter table seed.shelf add par numeric;
update seed.shelf set par = (
  select min(n) from unnest('{1,2,3,4,5,6,8,10,12,15,18,24,30,36,48,60,72,96,120,144}'::numeric[]) n
  where n >= uses * 2.2 + lot / 2.0 and (n % 6 = 0 or not oem));
create unique index on seed.shelf (store, part_no);

insert into rn_account_products (id, distributor_id, account_id, part_no, product_id, par, service_label, advisor_incentive, tech_incentive,
  labor_time, size_gallons, qts_per_service, in_revenue, sort, updated_at)
select seed.id('shelf ' || store || part_no), seed.id(1), seed.id(store), part_no, seed.id('product ' || part_no), par, label, advisor, tech, hours,
       gallons, quarts, not supply, sort, seed.ago(200)
from seed.shelf left join seed.service using (part_no)
order by store, sort;
