-- A territory's check-in sheet for a period: as it was turned in or, while it is open, as things are now. `p_since` and `p_end` are the period's
-- first and last day, `p_from` and `p_to` the days between which its sales and payments are filed.
-- `p_week`: the week that the page shows. It may be open although a later sheet that covers it is turned in. Then the answer is that later sheet, but
-- with the payouts as they are now, because the week's own sheet will get those that no sheet has claimed yet.
create or replace function rn_checkin_sheet(p_territory uuid, p_from date, p_to date, p_since date, p_end date, p_week date default null) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  kept jsonb;
begin
  perform private.check(p_territory = any (private.worked_territories()), 'This territory''s sheet is not yours to read.');
  -- The kept answer is only used if it has the whole period. It may lack the beginning: an open week that its sheet covers takes along all open weeks
  -- before it, if it is turned in by itself.
  select reading into kept from private.sheet_readings join rn_week_checkins on id = sheet_id
  where territory_id = p_territory and week_ending = p_end and p_since >= covers_since - 3;
  if kept is not null and exists (
    select from rn_week_checkins where territory_id = p_territory and week_ending = p_week and submitted_at is null and claim_week is null) then
    kept := kept || jsonb_build_object('spiff', private.checkin_period(p_from, p_to, p_since, p_end, p_territory) -> 'spiff');
  end if;
  return private.shown(coalesce(kept, private.checkin_period(p_from, p_to, p_since, p_end, p_territory)::jsonb), kept is not null);
end $$;
