create table territories (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  name text not null check (name ~ '\S'),
  -- The first day of the territory's first check-in sheet, unless `rn_distributor_settings` has one day for all territories. Without it, that sheet
  -- would have only its last week, and leave out the weeks before.
  periods_began_on date,
  unique (distributor_id, id)
);
call private.guard_figures('territories');

-- Every login reads all territories of its distributor, because their names are on every list. So this table doesn't tell where a login works: the
-- stores that it can read do.
alter table territories enable row level security;

create policy reads on territories for select using (distributor_id = (select private.my_distributor()));
create policy adds on territories for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin can add a territory.'));
create policy changes on territories for update using (distributor_id = (select private.administered()));
create policy removes on territories for delete using (distributor_id = (select private.administered()));

create unique index territories_name on territories (distributor_id, lower(name));

create or replace trigger rn_territories_05_id before update of id on territories for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger that refuses to delete a territory that is in use. Its throw-away accounts are deleted with it, if they were never used.
create trigger rn_territories_10_busy before delete on territories for each row execute function private.keep_busy_territory();

-- Trigger for territories without a `periods_began_on`: their first check-in sheet begins with the present week.
create trigger territories_10_periods before insert or update on territories
  for each row when (new.periods_began_on is null) execute function private.begin_periods();
create trigger rn_territories_30_coverage after delete on territories for each row execute function private.drop_coverage();

-- Renames a van together with its territory, because another territory may get the old name.
create trigger territories_30_van after update of name on territories for each row execute function private.rename_van();
