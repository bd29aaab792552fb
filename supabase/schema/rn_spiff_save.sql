-- Saves a store's payouts of one week, as they were typed into the boxes for its incentives. They replace those that were saved from these boxes
-- before. Answers the week as it is now, as `rn_spiff_week` does. If somebody has changed the week or turned in its sheet since the page read it,
-- nothing is saved: then `moved` is true, and `elsewhere` has the payouts of these boxes that are in another week now.
--   p_run    `account_id`, `week_ending`, `run_date`, `basis`, `source_file`, `period_start`, `period_end`
--   p_lines  what the boxes hold, under ids made on the device; none clears the week
--   p_seen   what these boxes may have on file, as lists of ids: the payouts that the page has read and, for each save that got no answer, those that
--            it sent
--   p_kept   the week's other payouts that the page has read; they stay as they are
create or replace function rn_spiff_save(p_run jsonb, p_lines jsonb, p_seen jsonb default '[[]]', p_kept uuid[] default '{}') returns jsonb language plpgsql as $$
declare
  sent constant rn_spiff_runs := jsonb_populate_record(null::rn_spiff_runs, p_run);
  written constant uuid[] := array(select (l ->> 'id')::uuid from jsonb_array_elements(p_lines) l order by 1);
  seen constant uuid[] := array(select id::uuid from jsonb_array_elements(p_seen) s, jsonb_array_elements_text(s) id);
  stands uuid[];
  elsewhere jsonb;
  left_runs uuid[];
  run uuid;
  gone text;
begin
  perform private.work_store(sent.account_id);
  perform private.lock_payouts(sent.account_id);
  -- This waits for payouts that are just being moved to the week.
  perform from rn_spiff_runs where id in (select id from private.week_runs(sent.account_id, sent.week_ending)) order by id for update;
  stands := array(
    select id from rn_spiff_lines
    where run_id in (select id from private.week_runs(sent.account_id, sent.week_ending)) and id <> all (p_kept) order by id);

  -- If the week has just these payouts already, the same save has landed before.
  if stands <> written then
    -- An earlier save may have landed without an answer, and its payouts may have been moved to another week since. Then this week looks as it did
    -- before that save.
    select coalesce(jsonb_agg(l order by payee_name, id), '[]') into elsewhere from rn_spiff_lines l
    where account_id = sent.account_id and id = any (seen || written)
      and run_id not in (select id from private.week_runs(sent.account_id, sent.week_ending));
    if elsewhere <> '[]'
      -- The week's check-in sheet was turned in since. Payouts that it has claimed can't be replaced: a further payout corrects them.
      or exists (select from rn_spiff_lines l join rn_spiff_runs r on r.id = run_id
                 where l.id = any (stands) and private.kept_on(l, r.week_ending) is not null)
      or not exists (select from jsonb_array_elements(p_seen) s where array(select id::uuid from jsonb_array_elements_text(s) id order by 1) = stands) then
      return rn_spiff_week(sent.account_id, sent.week_ending) || jsonb_build_object('moved', true, 'elsewhere', elsewhere);
    end if;
    select string_agg(distinct payee_name, ', ') into gone from jsonb_populate_recordset(null::rn_spiff_lines, p_lines) l
    where employee_id is not null and not exists (select from rn_account_employees e where e.id = l.employee_id and e.account_id = sent.account_id);
    perform private.check(gone is null, gone || ': no longer among this account''s people.');

    left_runs := array(select distinct run_id from rn_spiff_lines where id = any (stands));
    delete from rn_spiff_lines where id = any (stands);
    if written <> '{}' then
      select id into run from private.week_runs(sent.account_id, sent.week_ending) limit 1;
      if run is null then
        insert into rn_spiff_runs (distributor_id, account_id, run_date, week_ending, basis, source_file, period_start, period_end)
        values (private.my_distributor(), sent.account_id, sent.run_date, sent.week_ending, coalesce(sent.basis, 'counted'), sent.source_file,
                sent.period_start, sent.period_end)
        returning id into run;
      else
        update rn_spiff_runs set run_date = sent.run_date, week_ending = sent.week_ending, basis = coalesce(sent.basis, 'counted'),
          source_file = sent.source_file, period_start = sent.period_start, period_end = sent.period_end
        where id = run;
      end if;
      -- A trigger finds out on which check-in sheet these payouts stand (`private.spiff_line_store`).
      perform private.write_rows('rn_spiff_lines', (
        select jsonb_agg(l || jsonb_build_object(
          'run_id', run, 'distributor_id', private.my_distributor(), 'account_id', sent.account_id, 'claim_week', null, 'created_at', now()))
        from jsonb_array_elements(p_lines) l));
    end if;
    delete from rn_spiff_runs r where id = any (left_runs) and not exists (select from rn_spiff_lines where run_id = r.id);
  end if;
  return rn_spiff_week(sent.account_id, sent.week_ending) || '{"moved": false}';
end $$;
