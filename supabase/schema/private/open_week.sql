-- The week that something is booked in: where that is turned in already, no sheet would carry it any more. A sheet has what is filed up to three
-- days after its week, whichever day closes the weeks by then.
-- A week that was reopened beneath a turned-in one takes its own again: no other sheet claims that.
create or replace function private.open_week(week date, store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  closed constant date := private.closed_for(store);
begin
  if (week <= private.filed_until(closed)) is not true or week > private.filed_until(coalesce(private.left_behind(store), '-infinity')) and (
    -- Of the sheets that reach over it one may have been turned in by itself since.
    select bool_and(submitted_at is null and claim_week is null) from rn_week_checkins s
    where territory_id = (select territory_id from accounts where id = store)
      -- Those around it alone: after years a store that moves would have all of them looked through for each of its rows.
      and covers_since <= week and week_ending >= week - 3 and week between private.filed_since(s) and private.filed_until(week_ending))
  then
    return week;
  end if;
  return private.pay_week(closed + 7, (select distributor_id from accounts where id = store));
end $$;
