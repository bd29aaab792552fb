-- How many parts each store's shelf has, because the Visits list shows only this number and doesn't read the shelves themselves. `prices`: changes
-- when today's prices of these parts do. Devices then copy the store's prices again, for calls without signal.
create or replace view rn_shelf_sizes with (security_invoker = true) as
select account_id, count(*)::integer as lines, sum(hashtext(row(part_no, container_cost, incentive_per_container)::text)) as prices
from rn_account_pricing group by account_id;
