-- For each territory that this login works (`place`), the sheet that was turned in for the whole period. A territory is left out if another week
-- among those of its sheet was turned in by itself, because that week's sheet has some of the period.
create or replace function private.kept_sheets(since date, until date) returns table (place uuid, reading jsonb)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  select c.territory_id, private.shown(r.reading, true) from private.sheet_readings r join rn_week_checkins c on c.id = sheet_id
  where territory_id = any (private.worked_territories()) and week_ending >= until and covers_since <= least(since + 3, until)
    and not exists (select from rn_week_checkins own where own.territory_id = c.territory_id and own.submitted_at is not null
                    and own.week_ending between c.covers_since and c.week_ending - 1);
end $$;
