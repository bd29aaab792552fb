-- The id of the check-in sheet that a payout has to stay on, or null if it may go onto another one. `filed`: the week of its run.
-- A payout stays on the sheet that has claimed it. If its store has left a territory that had turned the week in, the payout stays on that
-- territory's sheet, even while this is open again: the rep who has handed out the cash gets it back there.
create or replace function private.kept_on(line rn_spiff_lines, filed date) returns uuid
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
