create table territories (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  name text not null check (name ~ '\S'),
  -- Without it the first check-in sheet would leave out the weeks before its own.
  periods_began_on date,
  unique (distributor_id, id)
);
call private.guard_figures('territories');

-- Every login reads all of them: the names are on every list. What a login works on is told by the stores it can read.
alter table territories enable row level security;

create policy reads on territories for select using (distributor_id = (select private.my_distributor()));
create policy adds on territories for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin can add a territory.'));
create policy changes on territories for update using (distributor_id = (select private.administered()));
create policy removes on territories for delete using (distributor_id = (select private.administered()));

create unique index territories_name on territories (distributor_id, lower(name));

create or replace trigger rn_territories_05_id before update of id on territories for each row when (new.id <> old.id) execute function private.keep_id();

-- A territory's throw-away account goes with it, unless it has been used.
create trigger rn_territories_10_busy before delete on territories for each row execute function private.keep_busy_territory();

-- The first day of the week that it is.
create trigger territories_10_periods before insert or update on territories
  for each row when (new.periods_began_on is null) execute function private.begin_periods();
create trigger rn_territories_30_coverage after delete on territories for each row execute function private.drop_coverage();

-- A van goes by its territory's name: another territory may have the old one by now.
create trigger territories_30_van after update of name on territories for each row execute function private.rename_van();
