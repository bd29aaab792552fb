-- All that a store pays in a week: its runs, the newest first, and their lines; and, once its sheet is turned in, the week that claims what is still
-- paid in cash.
create or replace function rn_spiff_week(p_account uuid, p_week date) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'claim_week', nullif(private.open_week(p_week, p_account), p_week),
    'runs', (select coalesce(jsonb_agg(r order by created_at desc, id), '[]') from private.week_runs(p_account, p_week) r),
    'lines', (
      select coalesce(jsonb_agg(to_jsonb(l) || jsonb_build_object('claimed_on', private.kept_on(l, r.week_ending)) order by payee_name, l.id), '[]')
      from private.week_runs(p_account, p_week) r join rn_spiff_lines l on run_id = r.id)) $$;
