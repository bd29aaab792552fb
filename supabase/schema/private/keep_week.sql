-- Every turned-in sheet closes a pay period for the whole distributor: one of a week to come would take all that is still open along.
create or replace function private.keep_week() returns trigger language plpgsql as $$
declare
  same date;
begin
  perform private.check(new.week_ending = coalesce(old.week_ending, new.week_ending), 'A sheet stays with its week.');
  if new.submitted_at is not null and old.submitted_at is null then
    perform private.check_year(new.week_ending, new.distributor_id);
    perform private.check(private.has_begun(new.week_ending, new.distributor_id),
      'The week ending ' || to_char(new.week_ending, 'MM/DD/YYYY') || ' has not begun, so there is nothing to turn in yet.');
    -- Another day may have closed the weeks when it was begun.
    perform private.check(new.week_ending = private.pay_week(new.week_ending, new.distributor_id) or exists (
      select from rn_week_checkins
      where distributor_id = new.distributor_id and submitted_at is not null and extract(dow from week_ending) = extract(dow from new.week_ending)),
      'No week ends on ' || to_char(new.week_ending, 'MM/DD/YYYY') || '.');
    -- What is filed up to three days later would leave that sheet for this one.
    same := (select min(week_ending) from rn_week_checkins
             where territory_id = new.territory_id and submitted_at is not null and covers_since <= new.week_ending
               and week_ending between new.week_ending + 1 and new.week_ending + 3);
    perform private.check(same is null,
      format('This week is turned in already, with the week ending %s. Reopen that one first.', to_char(same, 'MM/DD/YYYY')));
  end if;
  return new;
end $$;
