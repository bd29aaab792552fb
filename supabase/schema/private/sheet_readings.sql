create table private.sheet_readings (
  sheet_id uuid not null primary key references rn_week_checkins on delete cascade,
  reading jsonb not null
);
