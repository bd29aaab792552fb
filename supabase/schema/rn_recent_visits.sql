-- A store's calls as far as a list goes: the latest dozen, beside which the next one is counted, and all that are open. `calls`: how many it has.
create or replace view rn_recent_visits with (security_invoker = true) as
select v.id, a.id as account_id, v.visit_date, v.week_ending, v.status, v.updated_at, v.unread, t.calls
from accounts a
cross join lateral (select sum(n)::integer as calls from rn_account_tallies where account_id = a.id and kind = 'visit') t
cross join lateral (
  (select id, visit_date, week_ending, status, updated_at, unread from rn_visits where account_id = a.id order by visit_date desc, id limit 12)
  union
  select id, visit_date, week_ending, status, updated_at, unread from rn_visits where account_id = a.id and status = 'open') v;
