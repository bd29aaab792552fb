-- The territories whose vans may be counted now. An admin opens an inventory count by adding a row, and closes it by deleting the row.
create table rn_territory_counts (
  id uuid not null default gen_random_uuid() primary key,
  territory_id uuid not null unique,
  distributor_id uuid not null references distributors,
  opened_at timestamptz not null default now(),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_territory_counts');
alter table rn_territory_counts enable row level security;

create policy reads on rn_territory_counts for select using (
  distributor_id = (select private.my_distributor()) and not (select private.is_store()));
create policy adds on rn_territory_counts for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin calls a van count.'));
create policy changes on rn_territory_counts for update using (distributor_id = (select private.administered()));
create policy removes on rn_territory_counts for delete using (distributor_id = (select private.administered()));
create policy tenant on rn_territory_counts as restrictive with check (private.check(
  territory_id = any ((select private.worked_territories())::uuid[]), 'That territory belongs to another distributor.'));

create index on rn_territory_counts (distributor_id);

create or replace trigger rn_territory_counts_05_id before update of id on rn_territory_counts for each row when (new.id <> old.id) execute function private.keep_id();
create trigger rn_territory_counts_20_opened before insert or update on rn_territory_counts for each row
  when (private.from_page()) execute function private.stamp_opened();
