-- What a territory's reps have spent and handed out, and no turned-in sheet claims yet: expenses by their week, and the cash beside what its sheets say.
-- Cash stays on the sheets of a territory that its store has left since.
create or replace function rn_left_to_claim(p_territory uuid) returns jsonb language sql stable as $$
  with sheet as (
    select week_ending, coalesce(exp_rings, 0) as rings,
      coalesce(exp_rings, 0) + coalesce(exp_auto, 0) + coalesce(exp_travel, 0) + coalesce(exp_gas, 0) + coalesce(exp_demo, 0)
        + coalesce((select sum(amount) from rn_week_checkin_items where checkin_id = c.id), 0) as amount
    -- What one that is open again has claimed waits for it, also where its own week was turned in by itself.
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
        -- A sheet that was reopened has let go of its cash, also beneath a later one.
        (select min(covers_since) from rn_week_checkins where territory_id = p_territory and submitted_at is null and claim_week is null),
        (select max(week_ending) + 4 from rn_week_checkins where territory_id = p_territory and submitted_at is not null),
        private.periods_began(p_territory))), 0) - coalesce((select sum(rings) from sheet), 0))) $$;
