-- Who turns a sheet in or reopens it takes hold of its territory's weeks first: the sheets beside it change, too.
create or replace function private.hold_weeks(sheet uuid) returns void language plpgsql as $$
begin
  perform private.hold();
  perform pg_advisory_xact_lock(hashtextextended('cash ' || territory_id, 0)) from rn_week_checkins where id = sheet;
end $$;
