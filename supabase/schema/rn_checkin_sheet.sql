-- The sheet of a territory's week: as it was turned in or, while it is open, as things stand. An open week beneath a closed sheet shows that one, but
-- the payouts as they stand: what it is turned in for is what nobody has claimed by now.
create or replace function rn_checkin_sheet(p_territory uuid, p_from date, p_to date, p_since date, p_end date, p_week date default null) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  kept jsonb;
begin
  perform private.check(p_territory = any (private.worked_territories()), 'This territory''s sheet is not yours to read.');
  -- An open week below it that is to be turned in by itself may reach further back.
  select reading into kept from private.sheet_readings join rn_week_checkins on id = sheet_id
  where territory_id = p_territory and week_ending = p_end and p_since >= covers_since - 3;
  if kept is not null and exists (
    select from rn_week_checkins where territory_id = p_territory and week_ending = p_week and submitted_at is null and claim_week is null) then
    kept := kept || jsonb_build_object('spiff', private.checkin_period(p_from, p_to, p_since, p_end, p_territory) -> 'spiff');
  end if;
  return private.shown(coalesce(kept, private.checkin_period(p_from, p_to, p_since, p_end, p_territory)::jsonb), kept is not null);
end $$;
