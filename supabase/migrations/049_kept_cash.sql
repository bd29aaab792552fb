-- The id of the check-in sheet that a payout has to stay on, or null if it may go onto another one. `filed`: the week of its run.
-- A payout stays on the sheet that has claimed it. If its store has left a territory that had turned the week in, the payout stays on that
-- territory's sheet, even while this is open again: the rep who has handed out the cash gets it back there.
create function private.kept_on(line rn_spiff_lines, filed date) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  week constant date := coalesce(line.claim_week, filed);
begin
  if line.claimed_on is not null or (week <= private.filed_until(private.left_behind(line.account_id))) is not true then
    return line.claimed_on;
  end if;
  return (select id from rn_week_checkins s
          where territory_id = private.sheet_of(line.account_id, week) and covers_since <= week and week_ending >= week - 3
            and week between private.filed_since(s) and private.filed_until(week_ending)
          order by week_ending limit 1);
end $$;

-- As before. A payout that has to stay on the sheet of its store's old territory (`private.kept_on`) counts as claimed, even while that sheet is
-- open.
create or replace function private.sheet_week(line rn_spiff_lines, was date, filed date) returns date language plpgsql as $$
begin
  return nullif(case when private.kept_on(line, was) is null then private.open_week(filed, line.account_id)
                     else coalesce(line.claim_week, was) end, filed);
end $$;

-- As before. Cash that stands on a sheet of the old territory stays there, even while that sheet is open again: the rep who has handed it out gets it
-- back there.
create or replace function private.take_sheet_along() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stays date := private.left_behind(new.id);
  filed date;
  closed date;
begin
  perform pg_advisory_xact_lock_shared(hashtextextended('cash ' || place, 0)) from unnest(array[old.territory_id, new.territory_id]) place;
  insert into private.left_territories (account_id, until, territory_id)
  select new.id, until, old.territory_id from private.closed_until(old.territory_id) until where until > coalesce(stays, '-infinity');
  stays := coalesce(greatest(private.left_behind(new.id), private.periods_began(old.territory_id) - 1), '-infinity');
  filed := greatest(private.filed_until(private.left_behind(new.id)), stays) + 1;
  closed := private.closed_for(new.id);
  -- If the new territory has turned in nothing yet, its first period begins early enough to have what comes along.
  update territories set periods_began_on = stays + 1
  where id = new.territory_id and periods_began_on > stays + 1 and isfinite(stays) and private.closed_until(id) is null;

  update rn_spiff_lines l set claim_week = nullif(private.open_week(coalesce(l.claim_week, r.week_ending), new.id), r.week_ending)
  from rn_spiff_runs r
  where r.id = l.run_id and l.account_id = new.id
    and (coalesce(l.claim_week, r.week_ending) >= filed or method = 'cash' and private.kept_on(l, r.week_ending) is null);
  update rn_payments set week_ending = private.open_week(week_ending, new.id)
  where account_id = new.id and week_ending between filed and private.filed_until(closed);
  update rn_invoices set claim_week = nullif(private.open_week(coalesce(claim_week, week_ending), new.id), week_ending)
  where account_id = new.id and coalesce(claim_week, week_ending) between filed and private.filed_until(closed) and delivered_at is not null;
  update rn_invoices set off_week = private.open_week(off_week, new.id)
  where account_id = new.id and off_week between filed and private.filed_until(closed);
  update rn_equipment_agreements set sheet_date = closed + 1 where account_id = new.id and sheet_date between stays + 1 and closed;
  return null;
end $$;

-- The payouts in cash that reps claim back with the check-in sheets of a period, by territory and color of the tokens. They are filed between
-- `p_from` and `p_to`. Each counts for the territory on whose sheet it stands, even if its store has left that territory since.
create function rn_sheet_cash(p_from date, p_to date, p_territory uuid default null) returns jsonb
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

-- As before. `claimed_on` of each payout is the check-in sheet that it has to stay on (`private.kept_on`).
create or replace function rn_spiff_week(p_account uuid, p_week date) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'claim_week', nullif(private.open_week(p_week, p_account), p_week),
    'runs', (select coalesce(jsonb_agg(r order by created_at desc, id), '[]') from private.week_runs(p_account, p_week) r),
    'lines', (
      select coalesce(jsonb_agg(to_jsonb(l) || jsonb_build_object('claimed_on', private.kept_on(l, r.week_ending)) order by payee_name, l.id), '[]')
      from private.week_runs(p_account, p_week) r join rn_spiff_lines l on run_id = r.id)) $$;

-- As before.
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
