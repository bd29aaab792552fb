-- A sheet that was reopened covers no days that one beneath it was turned in for by itself since. Up to 1.2.0 it went on saying so, and what was sold
-- and paid there would stand on both.
update rn_week_checkins s set covers_since = before.week_ending + 1
from rn_week_checkins before
where s.submitted_at is null and before.territory_id = s.territory_id and before.week_ending = (
  select max(week_ending) from rn_week_checkins
  where territory_id = s.territory_id and submitted_at is not null and week_ending between s.covers_since and s.week_ending);
