-- The first `week_ending` under which something is filed that stands on this sheet. That is the first day that the sheet covers (`covers_since`) or,
-- right after another sheet, three days later: what is filed up to three days after the end of a sheet still stands on that one
-- (`private.filed_until`).
create or replace function private.filed_since(sheet rn_week_checkins) returns date language sql stable as $$
  select sheet.covers_since + case when exists (
    select from rn_week_checkins where territory_id = sheet.territory_id and week_ending = sheet.covers_since - 1) then 3 else 0 end $$;
