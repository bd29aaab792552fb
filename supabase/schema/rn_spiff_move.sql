-- Moves payouts to another week: a whole run, or some of its lines, which join the run that the store has there. Refuses where the run is no longer
-- the one that the person saw; sent again, it changes nothing.
--   p_lines  what goes
--   p_stay   the run's other lines; without any, the run itself moves
-- On which sheet they stand follows by itself.
-- With what the bank has had of them.
create or replace function rn_spiff_move(p_run uuid, p_seen timestamptz, p_lines uuid[], p_stay uuid[], p_week date) returns void language plpgsql as $$
declare
  store constant uuid := (select account_id from rn_spiff_runs where id = p_run);
  run rn_spiff_runs;
  there uuid;
begin
  -- Of a run that is gone nothing is known.
  perform private.work_store(store) where store is not null;
  perform private.lock_payouts(store);
  -- The answer to the first request was lost.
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
  -- Whoever still sees them as they were has to look again.
  update rn_spiff_runs set updated_at = now() where id in (p_run, there);
end $$;
