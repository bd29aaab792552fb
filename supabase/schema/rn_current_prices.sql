-- The prices that hold today: one row for each price list and product. The newest row counts, even if it has no price.
create or replace view rn_current_prices with (security_invoker = true) as
select distinct on (i.price_list_id, i.product_id) i.id, i.price_list_id, i.product_id, i.price, i.price_source,
       i.advisor_spiff, i.tech_spiff, i.incentive, i.effective_from
from rn_price_list_items i
join (select id, private.today(id) as today from distributors offset 0) d on d.id = i.distributor_id
where i.effective_from <= d.today
order by i.price_list_id, i.product_id, i.effective_from desc;
