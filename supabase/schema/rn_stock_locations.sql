-- The places where stock lies: one van per territory, and the distributor's warehouse.
create table rn_stock_locations (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_id uuid unique,
  kind text not null check (kind in ('territory', 'warehouse')),
  name text not null,
  active boolean not null default true,
  unique (distributor_id, id),
  check ((kind = 'territory') = (territory_id is not null)),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_stock_locations');
alter table rn_stock_locations enable row level security;

create policy reads on rn_stock_locations for select using (
  distributor_id = (select private.my_distributor()) and (kind = 'warehouse' or not (select private.is_store())));
create policy adds on rn_stock_locations for insert with check (private.check(
  distributor_id = (select private.administered()) and (territory_id is null or territory_id = any ((select private.worked_territories())::uuid[])),
  'Only a distributor admin can set up a van or a warehouse.'));
create policy changes on rn_stock_locations for update using (
  distributor_id = (select private.administered()) and (territory_id is null or territory_id = any ((select private.worked_territories())::uuid[])));

create unique index rn_stock_locations_one_warehouse on rn_stock_locations (distributor_id) where kind = 'warehouse' and active;

create or replace trigger rn_stock_locations_05_id before update of id on rn_stock_locations for each row when (new.id <> old.id) execute function private.keep_id();
