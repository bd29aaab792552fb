-- Whether a store's week is turned in, or "told" to the office: whether the territory on whose check-in sheet it stands (`private.sheet_of`) has
-- turned in this week or a later one. A sheet also has what is filed up to three days after its week. False for anything older than the territory's
-- first sheet, because that stands on none.
create or replace function private.is_told(week date, store uuid) returns boolean language plpgsql as $$
declare
  place constant uuid := private.sheet_of(store, week);
begin
  return coalesce(week - 3 <= private.closed_until(place) and week >= (select min(covers_since) from rn_week_checkins where territory_id = place), false);
end $$;
