-- A call stands on a sheet like all that is done there: where its week is turned in already, on the open one. Its page, and whatever a device still
-- holds of it, go on naming the week that was closed by then.
-- A call that another sheet has told of by then stays there, though the week that it is named for is open again.
create or replace function private.guard_call() returns trigger language plpgsql as $$
declare
  open date;
begin
  -- Saves of what was merged go to the call that took it in: whoever claimed an id would catch them all.
  new.merged := coalesce(old.merged, '{}');
  if new.source = 'app' then
    -- A page that can't tell which day closes the week leaves it out.
    new.week_ending := coalesce(new.week_ending, private.pay_week(new.visit_date, new.distributor_id));
    open := private.open_week(new.week_ending, new.account_id);
    -- Further from its day the week would pass for a slip of the pen.
    if open <= new.visit_date + 60 then
      new.week_ending := greatest(new.week_ending,
        case when private.is_told(old.week_ending, old.account_id) then old.week_ending else least(old.week_ending, open) end);
    end if;
  end if;
  if (new.visit_date, new.week_ending) is distinct from (old.visit_date, old.week_ending) then
    perform private.check_year(greatest(new.visit_date, new.week_ending), new.distributor_id);
  end if;
  return new;
end $$;
