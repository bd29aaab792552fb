-- When a store without a call frequency gets one, single calls on the days of its series become calls of the series (`rule_date`). If one of them is
-- moved later, the series puts no other call on its old day.
create or replace function private.rejoin_series() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_planned_calls set rule_date = planned_on, updated_at = now()
  where account_id = new.account_id and status = 'planned' and rule_date is null and planned_on >= new.call_anchor
    and (planned_on - new.call_anchor) % (7 * new.call_frequency_weeks) = 0;
  return null;
end $$;
