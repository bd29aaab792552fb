-- As before. Payouts in cash also count if their store has left the territory since, as long as they stand on a sheet of this territory.
create or replace function rn_left_to_claim(p_territory uuid) returns jsonb language sql stable as $$
  with sheet as (
    select week_ending, coalesce(exp_rings, 0) as rings,
      coalesce(exp_rings, 0) + coalesce(exp_auto, 0) + coalesce(exp_travel, 0) + coalesce(exp_gas, 0) + coalesce(exp_demo, 0)
        + coalesce((select sum(amount) from rn_week_checkin_items where checkin_id = c.id), 0) as amount
    -- Expenses count as claimed once the sheet that claims them is turned in: a later one (`claim_week`) or their own. If a later one is open again,
    -- they wait for it, even if the sheet of their own week is turned in.
    from rn_week_checkins c where territory_id = p_territory and not exists (
      select from rn_week_checkins
      where territory_id = p_territory and submitted_at is not null and week_ending = coalesce(c.claim_week, c.week_ending))
  )
  select jsonb_build_object(
    'weeks', (select coalesce(jsonb_agg(jsonb_build_object('week_ending', week_ending, 'amount', amount) order by week_ending), '[]')
              from sheet where amount <> 0),
    'cash', greatest(0, coalesce((
      select sum(paid) from rn_sheet_payouts
      where account_id = any (array(select account_id from private.stays(p_territory))) and private.sheet_of(account_id, week_ending) = p_territory
        and method = 'cash' and claimed_on is null and week_ending >= coalesce(
        -- A reopened sheet has let go of its cash, even if a later sheet is turned in. So cash counts from the first day of such a sheet on or, if
        -- there is none, from the end of the last turned-in sheet on.
        (select min(covers_since) from rn_week_checkins where territory_id = p_territory and submitted_at is null and claim_week is null),
        (select max(week_ending) + 4 from rn_week_checkins where territory_id = p_territory and submitted_at is not null),
        private.periods_began(p_territory))), 0) - coalesce((select sum(rings) from sheet), 0))) $$;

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
