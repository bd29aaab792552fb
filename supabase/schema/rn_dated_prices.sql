-- Every price that there was, and the day from which the next one has taken its place.
create or replace view rn_dated_prices with (security_invoker = true) as
select price_list_id, product_id, price, incentive, effective_from,
       lead(effective_from) over (partition by price_list_id, product_id order by effective_from) as until
from rn_price_list_items;
