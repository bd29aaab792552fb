-- The payouts in cash that reps claim back with the check-in sheets of a period, by territory and color of the tokens. They are filed between
-- `p_from` and `p_to`. Each counts for the territory on whose sheet it stands, even if its store has left that territory since.
create or replace function rn_sheet_cash(p_from date, p_to date, p_territory uuid default null) returns jsonb
language sql stable security definer set search_path = public, pg_temp as $$
  with paid as (
    select account_id, week_ending, colour, sum(qty) as qty, sum(paid) as paid from rn_sheet_payouts
    where method = 'cash' and week_ending between p_from and p_to and account_id in (
      select id from accounts where distributor_id = (select private.my_distributor()) and p_territory is null
      union all select account_id from private.stays(p_territory))
    group by 1, 2, 3
  ), claim as (
    select private.sheet_of(account_id, week_ending) as territory_id, colour, sum(qty) as qty, sum(paid) as paid from paid group by 1, 2
  )
  select coalesce(jsonb_agg(claim), '[]') from claim
  where (p_territory is null or territory_id = p_territory)
    and (territory_id = any ((select private.worked_territories())::uuid[]) or territory_id is null and (select private.is_admin())) $$;
