-- The day of the last call at each store. It is read store by store from an index, which is faster than going through all calls.
create or replace view rn_last_visit with (security_invoker = true) as
select a.id as account_id, v.visit_date as last_visit
from accounts a
-- A call that the database has opened for goods that have arrived counts only once somebody has begun it.
cross join lateral (
  select visit_date from rn_visits where account_id = a.id and (visited_by is not null or source <> 'app') order by visit_date desc limit 1) v;
