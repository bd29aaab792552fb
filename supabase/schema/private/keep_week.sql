-- Checks the week of a check-in sheet: the week can't be changed, and must have begun before the sheet is turned in. Every turned-in sheet closes a
-- pay period for the whole distributor, so one for a future week would also close all weeks before it that are still open.
create or replace function private.keep_week() returns trigger language plpgsql as $$
declare
  same date;
begin
  perform private.check(new.week_ending = coalesce(old.week_ending, new.week_ending), 'A sheet stays with its week.');
  if new.submitted_at is not null and old.submitted_at is null then
    perform private.check_year(new.week_ending, new.distributor_id);
    perform private.check(private.has_begun(new.week_ending, new.distributor_id),
      'The week ending ' || to_char(new.week_ending, 'MM/DD/YYYY') || ' has not begun, so there is nothing to turn in yet.');
    -- The distributor's weeks may have ended on another weekday when this sheet was begun. So the weekdays of turned-in sheets are accepted, too.
    perform private.check(new.week_ending = private.pay_week(new.week_ending, new.distributor_id) or exists (
      select from rn_week_checkins
      where distributor_id = new.distributor_id and submitted_at is not null and extract(dow from week_ending) = extract(dow from new.week_ending)),
      'No week ends on ' || to_char(new.week_ending, 'MM/DD/YYYY') || '.');
    -- A sheet has what is filed up to three days after its week. So this one would take what stands on a turned-in sheet that ends so soon after it.
    same := (select min(week_ending) from rn_week_checkins
             where territory_id = new.territory_id and submitted_at is not null and covers_since <= new.week_ending
               and week_ending between new.week_ending + 1 and new.week_ending + 3);
    perform private.check(same is null,
      format('This week is turned in already, with the week ending %s. Reopen that one first.', to_char(same, 'MM/DD/YYYY')));
  end if;
  return new;
end $$;
