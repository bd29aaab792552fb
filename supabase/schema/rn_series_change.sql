-- Changes how often a store is called on, or from which day on, together with its planned calls. Answers false, and changes nothing, if somebody has
-- changed the series or one of these calls since the page read them, or if another call has taken one of the new days.
--   p_seen    `call_frequency_weeks` and `call_anchor`, the day from which the series runs, as the page read them
--   p_series  both as they are to be
--   p_gone    the planned calls to delete, as the page read them
--   p_calls   the planned calls to write in their place
create or replace function rn_series_change(p_account uuid, p_seen jsonb, p_series jsonb, p_gone jsonb, p_calls jsonb) returns boolean language plpgsql as $$
declare
  seen constant rn_account_settings := jsonb_populate_record(null::rn_account_settings, p_seen);
  series constant rn_account_settings := jsonb_populate_record(null::rn_account_settings, p_series);
  gone constant uuid[] := array(select id from jsonb_populate_recordset(null::rn_planned_calls, p_gone));
begin
  perform private.work_store(p_account);
  insert into rn_account_settings (distributor_id, account_id) select distributor_id, id from accounts where id = p_account
  on conflict (account_id) do nothing;
  -- Waits for a visit that is just marking one of these calls as done.
  perform from rn_planned_calls where id = any (gone) order by id for update;
  perform from rn_account_settings where account_id = p_account and call_frequency_weeks is not distinct from seen.call_frequency_weeks
    and call_anchor is not distinct from seen.call_anchor for update;
  if not found
    or exists (select from jsonb_populate_recordset(null::rn_planned_calls, p_gone) g where not exists (
      select from rn_planned_calls c where c.id = g.id and (c.planned_on, c.status, c.pinned) = (g.planned_on, g.status, g.pinned)))
    or exists (select from jsonb_populate_recordset(null::rn_planned_calls, p_calls) join rn_planned_calls c using (planned_on)
      where c.account_id = p_account and c.id <> all (gone))
  then return false; end if;

  delete from rn_planned_calls where id = any (gone);
  insert into rn_planned_calls (id, distributor_id, territory_id, account_id, planned_on, rule_date, pinned, status, sort, created_by, updated_at)
  select c.id, a.distributor_id, a.territory_id, a.id, c.planned_on, c.rule_date, c.pinned, c.status, c.sort, auth.uid(), now()
  from jsonb_populate_recordset(null::rn_planned_calls, p_calls) c, accounts a where a.id = p_account;
  update rn_account_settings set call_frequency_weeks = series.call_frequency_weeks, call_anchor = series.call_anchor,
    call_dow = extract(dow from series.call_anchor), updated_at = now()
  where account_id = p_account;
  return true;
end $$;
