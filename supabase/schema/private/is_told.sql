-- Whether that sheet is turned in. What is older than the first one stands on none.
create or replace function private.is_told(week date, store uuid) returns boolean language plpgsql as $$
declare
  place constant uuid := private.sheet_of(store, week);
begin
  return coalesce(week - 3 <= private.closed_until(place) and week >= (select min(covers_since) from rn_week_checkins where territory_id = place), false);
end $$;
