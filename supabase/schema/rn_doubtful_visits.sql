-- Calls whose day or week can hardly be right. The page says what is wrong with each, by the date where the rep is. The database may be a day ahead
-- of that, so this view also answers calls that were doubtful only yesterday.
-- The first half finds dates that stay doubtful for good, and has an index of its own. The second half finds dates in the future, among the latest
-- calls.
create or replace view rn_doubtful_visits with (security_invoker = true) as
select v.id, a.id as account_id, v.visit_date, v.week_ending, v.updated_at
from accounts a
cross join lateral (
  select id, visit_date, week_ending, updated_at from rn_visits
  where account_id = a.id and (least(visit_date, week_ending) < '2015-01-01' or week_ending - visit_date not between -14 and 60)
  union
  select id, visit_date, week_ending, updated_at from rn_visits
  where account_id = a.id and visit_date > current_date - 60 and greatest(visit_date, week_ending) > current_date + 6) v;
