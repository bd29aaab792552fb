create table rn_calendar_notes (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  day date not null,
  body text not null check (body ~ '\S'),
  created_by uuid,
  created_by_name text,
  created_at timestamptz not null default now(),
  updated_at timestamptz not null default now(),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_calendar_notes');
alter table rn_calendar_notes enable row level security;

create policy reach on rn_calendar_notes
  using (territory_id = any ((select private.worked_territories())::uuid[]))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
    'This calendar is outside your reach.'));

create index on rn_calendar_notes (territory_id, day);

create or replace trigger rn_calendar_notes_05_id before update of id on rn_calendar_notes for each row when (new.id <> old.id) execute function private.keep_id();
create trigger rn_calendar_notes_10_guard before update or delete on rn_calendar_notes
  for each row when (private.from_page()) execute function private.guard_calendar_note();

-- Trigger for notices and notes in the calendar. Whoever adds a row is its author, and stays it whatever pages send later.
create trigger rn_calendar_notes_20_author before insert or update on rn_calendar_notes
  for each row when (auth.uid() is not null) execute function private.stamp_author();
