-- Trigger that files a call under its own week or, if that is turned in already, under the open one. Pages and held saves go on naming the week that
-- is turned in, so the call keeps the later week.
-- A call that stands on a turned-in sheet already stays there, even if the week that its page names is open again.
-- But when somebody begins a call that the database has opened for arrived goods, it is filed like a new one: no sheet has listed it yet.
create or replace function private.guard_call() returns trigger language plpgsql as $$
declare
  open date;
begin
  -- `merged` has the ids of the calls that were merged into this one, because later saves of those calls go here. Pages can't set it: otherwise a
  -- call could claim the id of any other call, and would get its saves.
  new.merged := coalesce(old.merged, '{}');
  if new.source = 'app' then
    -- A page that doesn't know on which day weeks end sends no `week_ending`.
    new.week_ending := coalesce(new.week_ending, private.pay_week(new.visit_date, new.distributor_id));
    open := private.open_week(new.week_ending, new.account_id);
    -- A call whose week ends more than 60 days after its day counts as mistyped (`rn_doubtful_visits`). So it isn't moved that far.
    if open <= new.visit_date + 60 then
      new.week_ending := greatest(new.week_ending, case
        when old.source = 'app' and old.visited_by is null then open
        when private.is_told(old.week_ending, old.account_id) then old.week_ending
        else least(old.week_ending, open) end);
    end if;
  end if;
  if (new.visit_date, new.week_ending) is distinct from (old.visit_date, old.week_ending) then
    perform private.check_year(greatest(new.visit_date, new.week_ending), new.distributor_id);
  end if;
  return new;
end $$;
