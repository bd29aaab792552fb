-- What a territory's reps have paid out of their own pockets, and not claimed with a turned-in check-in sheet yet. `weeks`: such expenses on
-- sheets, by week. `cash`: payouts in cash, less those that are among these expenses already.
-- Payouts in cash also count if their store has left the territory since, as long as they stand on a sheet of this territory.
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
