-- Notices in the calendar, each shown on every day from `from_date` to `to_date`. A notice that repeats is one row for the whole series.
create table rn_calendar_events (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  title text not null check (title ~ '\S'),
  note text,
  from_date date not null,
  to_date date not null,
  -- The territories whose calendars show the notice. Null for all.
  territory_ids uuid[] check (cardinality(territory_ids) > 0),
  repeat text check (repeat in ('weekly', 'biweekly', 'monthly')),
  repeat_until date,
  created_by uuid,
  created_by_name text,
  updated_at timestamptz not null default now(),
  check (to_date >= from_date),
  check (repeat_until is null or repeat is not null)
);
call private.guard_figures('rn_calendar_events');

-- A sales manager posts notices only for territories that they oversee themselves, even if they see others, and changes only their own notices.
-- Admins may post and change all.
alter table rn_calendar_events enable row level security;

create policy reads on rn_calendar_events for select using (
  distributor_id = (select private.my_distributor()) and (select private.works())
  and ((select private.is_admin()) or territory_ids is null or territory_ids && (select private.worked_territories())));
create policy adds on rn_calendar_events for insert with check (private.check(
  distributor_id = (select private.my_distributor())
  and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager' and territory_ids <@ (select private.held_territories())),
  'You can post notices only for the territories you manage.'));
create policy changes on rn_calendar_events for update
  using (
    distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager' and created_by = (select auth.uid())
      and territory_ids <@ (select private.held_territories())))
  with check (private.check(
    distributor_id = (select private.my_distributor())
    and ((select private.is_admin()) or territory_ids <@ (select private.held_territories())),
    'You can post notices only for the territories you manage.'));
create policy removes on rn_calendar_events for delete using (
  distributor_id = (select private.my_distributor())
  and ((select private.is_admin()) or (select private.my_role()) = 'sales_manager' and created_by = (select auth.uid())
    and territory_ids <@ (select private.held_territories())));

create index on rn_calendar_events (distributor_id, from_date);

create or replace trigger rn_calendar_events_05_id before update of id on rn_calendar_events for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for notices and notes in the calendar. Whoever adds a row is its author, and stays it whatever pages send later.
create trigger rn_calendar_events_20_author before insert or update on rn_calendar_events
  for each row when (auth.uid() is not null) execute function private.stamp_author();
