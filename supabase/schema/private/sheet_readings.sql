-- What stood on each check-in sheet when it was turned in (`private.reading_of`). The sheet is shown from here, so it doesn't change afterwards.
create table private.sheet_readings (
  sheet_id uuid not null primary key references rn_week_checkins on delete cascade,
  reading jsonb not null
);
