-- Refuses to change the expenses of a check-in sheet if a later sheet that is turned in has claimed them.
create or replace function private.check_unclaimed(sheet rn_week_checkins) returns void language plpgsql as $$
begin
  perform private.check(not exists (
    select from rn_week_checkins where territory_id = sheet.territory_id and week_ending = sheet.claim_week and submitted_at is not null),
    format('These expenses are claimed with the week ending %s. Reopen that one to change them.', to_char(sheet.claim_week, 'MM/DD/YYYY')));
end $$;
