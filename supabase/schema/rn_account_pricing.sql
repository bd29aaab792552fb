-- What each active shelf line costs and sells at today: one row for each store and part. `private.my_price_lists()` is read in a join, next to the
-- day. With a subquery among its arguments, `rn_line_figures` would be called line by line, which takes ten times as long.
create or replace view rn_account_pricing with (security_invoker = true) as
select l.account_id, l.part_no, l.product_id, c.price as container_cost, f.*
from rn_account_products l
join (select id, private.today(id) as today, private.my_price_lists() as lists from distributors offset 0) d on d.id = l.distributor_id
left join rn_account_settings a on a.account_id = l.account_id
left join rn_distributor_settings s on s.distributor_id = l.distributor_id
left join lateral (select i.price from rn_price_list_items i
                   where i.price_list_id = a.price_list_id and i.product_id = l.product_id and i.effective_from <= d.today
                   order by i.effective_from desc limit 1) c on true
cross join lateral rn_line_figures(c.price, l.size_gallons, l.qts_per_service, l.advisor_incentive, l.tech_incentive, l.alt_incentive,
  l.container_incentive, l.additional_parts, l.retail_price, coalesce(l.markup, a.markup, s.default_markup, 0.67), l.labor_time,
  coalesce(l.labor_rate, a.labor_rate), l.labor_price, (a.price_list_id = any (d.lists)) is false) f
where l.active;
