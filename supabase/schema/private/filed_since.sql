-- The earliest `week_ending` under which something is filed that stands on a turned-in sheet. What is filed up to three days after the end of one
-- sheet stands on that one, so the sheet right after it begins three days later.
create or replace function private.filed_since(sheet rn_week_checkins) returns date language sql stable as $$
  select sheet.covers_since + case when exists (
    select from rn_week_checkins where territory_id = sheet.territory_id and week_ending = sheet.covers_since - 1) then 3 else 0 end $$;
