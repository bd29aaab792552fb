-- What people who have just left a territory (`p_gone`) are still owed there: what `rn_left_to_claim` answers, as far as it is theirs or may be
-- theirs. If nobody runs the territory any more, that is all of it.
-- `is_run`: whether somebody runs the territory. `shut`: those of `p_gone` who can't open its check-in sheets any more.
create or replace function rn_left_by(p_territory uuid, p_gone uuid[]) returns jsonb language sql stable as $$
  with unclaimed as materialized (
    select rn_left_to_claim(p_territory) as says
  ), opener as materialized (
    select * from private.openers(p_territory)
  ), keeper as (
    -- Nobody notes who has handed out the cash. So it counts as handed out by the person who wrote the territory's latest sheet (`kept_by`). Sheets
    -- of earlier versions don't say who that was: then it is the person who turned the sheet in, unless that was the office.
    select who = any (p_gone) as is_gone
    from rn_week_checkins cross join lateral (
      select coalesce(kept_by, case when submitted_by = any (p_gone) or submitted_by in (select id from opener where runs) then submitted_by end) as who) k
    where territory_id = p_territory and who is not null order by week_ending desc limit 1
  ), told as (
    -- `everything`: nobody runs the territory any more. `is_gone`: whether the cash was handed out by one of `p_gone`. If no sheet tells who did
    -- that, it may be theirs.
    select not exists (select from opener where runs) as everything, coalesce((select is_gone from keeper), true) as is_gone
  )
  select jsonb_build_object(
    'is_run', not everything,
    'shut', (select coalesce(jsonb_agg(id), '[]') from unnest(p_gone) id where id not in (select id from opener)),
    'weeks', (
      select coalesce(jsonb_agg(week order by week ->> 'week_ending'), '[]')
      from jsonb_array_elements(says -> 'weeks') week
      join rn_week_checkins c on c.territory_id = p_territory and c.week_ending = (week ->> 'week_ending')::date
      -- Expenses on a sheet that doesn't say who has written it may be theirs, too.
      where everything or coalesce(c.kept_by = any (p_gone), true)),
    'cash', case when everything or is_gone then says -> 'cash' else '0' end)
  from unclaimed, told $$;
