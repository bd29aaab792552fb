-- A store's payouts for a week: its runs, the newest first, and their lines. `claim_week`: once the week's check-in sheet is turned in, the later
-- week whose sheet gets the cash that is still paid for this one; null before.
-- `claimed_on` of each payout is the check-in sheet that it has to stay on (`private.kept_on`).
create or replace function rn_spiff_week(p_account uuid, p_week date) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'claim_week', nullif(private.open_week(p_week, p_account), p_week),
    'runs', (select coalesce(jsonb_agg(r order by created_at desc, id), '[]') from private.week_runs(p_account, p_week) r),
    'lines', (
      select coalesce(jsonb_agg(to_jsonb(l) || jsonb_build_object('claimed_on', private.kept_on(l, r.week_ending)) order by payee_name, l.id), '[]')
      from private.week_runs(p_account, p_week) r join rn_spiff_lines l on run_id = r.id)) $$;
