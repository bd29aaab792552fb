-- The latest twelve calls of each store, and all open ones. Lists need no more, nor does the sheet of a call, which shows earlier calls beside its
-- lines. `calls`: how many calls the store has in all.
create or replace view rn_recent_visits with (security_invoker = true) as
select v.id, a.id as account_id, v.visit_date, v.week_ending, v.status, v.updated_at, v.unread, t.calls
from accounts a
cross join lateral (select sum(n)::integer as calls from rn_account_tallies where account_id = a.id and kind = 'visit') t
cross join lateral (
  (select id, visit_date, week_ending, status, updated_at, unread from rn_visits where account_id = a.id order by visit_date desc, id limit 12)
  union
  select id, visit_date, week_ending, status, updated_at, unread from rn_visits where account_id = a.id and status = 'open') v;
