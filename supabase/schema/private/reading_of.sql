-- All that stands on a check-in sheet, as `private.checkin_period` answers it.
create or replace function private.reading_of(sheet rn_week_checkins) returns jsonb language plpgsql as $$
begin
  return private.checkin_period(
    private.filed_since(sheet), sheet.week_ending + 3, sheet.covers_since, sheet.week_ending, sheet.territory_id);
end $$;
