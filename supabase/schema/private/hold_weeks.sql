-- Locks the weeks of a check-in sheet's territory. Turning in or reopening a sheet begins with this, because the other sheets there change, too.
create or replace function private.hold_weeks(sheet uuid) returns void language plpgsql as $$
begin
  perform private.hold();
  perform pg_advisory_xact_lock(hashtextextended('cash ' || territory_id, 0)) from rn_week_checkins where id = sheet;
end $$;
