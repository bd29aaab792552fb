-- A reopened sheet doesn't cover the days of an earlier week that has been turned in by itself since. Up to 1.2.0 `covers_since` still included those
-- days, and what was sold and paid then would stand on both sheets.
update rn_week_checkins s set covers_since = before.week_ending + 1
from rn_week_checkins before
where s.submitted_at is null and before.territory_id = s.territory_id and before.week_ending = (
  select max(week_ending) from rn_week_checkins
  where territory_id = s.territory_id and submitted_at is not null and week_ending between s.covers_since and s.week_ending);
