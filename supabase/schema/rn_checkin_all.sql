-- The check-in of all territories for a period, whose days are given as for `rn_checkin_sheet`. `kept` has the sheets that were turned in for the
-- period, by territory. The rest of the answer is about all other territories, as things are now.
create or replace function rn_checkin_all(p_from date, p_to date, p_since date, p_end date) returns json language plpgsql stable as $$
declare
  kept json;
  closed uuid[];
begin
  select json_object_agg(place, reading), array_agg(place) into kept, closed from private.kept_sheets(p_since, p_end);
  return private.checkin_period(p_from, p_to, p_since, p_end, null, case when closed is not null then array(
    select id from accounts where (territory_id = any (closed)) is not true
    union select account_id from private.left_since(p_from) where territory_id <> all (closed)) end, kept);
end $$;
