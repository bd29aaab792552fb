-- Store by store off the index, not by a count over every call.
create or replace view rn_last_visit with (security_invoker = true) as
select a.id as account_id, v.visit_date as last_visit
from accounts a
-- What was opened for goods that came in is no call until somebody begins it.
cross join lateral (
  select visit_date from rn_visits where account_id = a.id and (visited_by is not null or source <> 'app') order by visit_date desc limit 1) v;
