-- Moves payouts to another week: a whole run, or some of its lines, which join the run that the store has there. Refuses if somebody has changed the
-- run since the person saw it. Sent again, it changes nothing.
--   p_seen   the run's `updated_at`, as the person saw it
--   p_lines  the lines that move
--   p_stay   the run's other lines; if there are none, the run itself moves
-- Triggers find out on which check-in sheet the payouts stand after that (`private.run_moved`, `private.spiff_line_store`).
-- What the bank has had of these payouts is moved to the other week, too.
create or replace function rn_spiff_move(p_run uuid, p_seen timestamptz, p_lines uuid[], p_stay uuid[], p_week date) returns void language plpgsql as $$
declare
  store constant uuid := (select account_id from rn_spiff_runs where id = p_run);
  run rn_spiff_runs;
  there uuid;
begin
  -- If the run was deleted, its store isn't known. Then the check below refuses.
  perform private.work_store(store) where store is not null;
  perform private.lock_payouts(store);
  -- The lines are in that week already: this request was sent before, and the answer was lost.
  if p_lines <> '{}' and p_lines <@ array(select id from rn_spiff_lines where run_id in (select id from private.week_runs(store, p_week))) then return; end if;

  select * into run from rn_spiff_runs where id = p_run for update;
  perform private.check(run.week_ending = p_week and p_stay = '{}' or run.updated_at = p_seen
    and array(select id from rn_spiff_lines where run_id = p_run order by id) = array(select unnest(p_lines || p_stay) order by 1),
    'This week was changed elsewhere meanwhile.');
  perform private.bank_goes_along(store, p_lines, run.week_ending, p_week);
  if p_stay = '{}' then
    update rn_spiff_runs set week_ending = p_week where id = p_run;
    return;
  end if;

  select id into there from private.week_runs(store, p_week) order by run_date, id limit 1;
  if there is null then
    there := gen_random_uuid();
    insert into rn_spiff_runs
    select (jsonb_populate_record(run, jsonb_build_object('id', there, 'week_ending', p_week, 'created_at', now(), 'updated_at', now()))).*;
  end if;
  update rn_spiff_lines set run_id = there where id = any (p_lines);
  -- Pages that still show one of the runs as it was are refused (`p_seen`) until they have read it again.
  update rn_spiff_runs set updated_at = now() where id in (p_run, there);
end $$;
