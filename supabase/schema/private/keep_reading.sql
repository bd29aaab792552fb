-- Trigger that stores what stands on a check-in sheet when it is turned in (`private.sheet_readings`), and deletes that when the sheet is reopened.
create or replace function private.keep_reading() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from private.sheet_readings where sheet_id = new.id;
  insert into private.sheet_readings
  select id, private.reading_of(c) from rn_week_checkins c where id = new.id and submitted_at is not null;
  return null;
end $$;
