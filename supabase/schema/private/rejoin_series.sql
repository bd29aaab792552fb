-- Wherever a store gets its frequency back, the calls that stand on the days of its series are calls of that again: one that is moved then leaves its
-- day free, and nothing takes its place there.
create or replace function private.rejoin_series() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_planned_calls set rule_date = planned_on, updated_at = now()
  where account_id = new.account_id and status = 'planned' and rule_date is null and planned_on >= new.call_anchor
    and (planned_on - new.call_anchor) % (7 * new.call_frequency_weeks) = 0;
  return null;
end $$;
