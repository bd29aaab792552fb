-- The settings of a territory. A territory without a row has no delivery, no salesperson and no van number.
create table rn_territory_settings (
  id uuid not null default gen_random_uuid() primary key,
  territory_id uuid not null unique,
  distributor_id uuid not null references distributors,
  delivery_mode text not null default 'none' check (delivery_mode in ('none', 'rep_orders', 'driver_orders')),
  salesperson text check (length(salesperson) <= 40),
  van_no text,
  updated_at timestamptz default now(),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
call private.guard_figures('rn_territory_settings');
alter table rn_territory_settings enable row level security;

create policy reads on rn_territory_settings for select using (
  distributor_id = (select private.my_distributor()) and not (select private.is_store()));
create policy adds on rn_territory_settings for insert with check (private.check(
  distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
  'That territory is outside your reach.'));
create policy changes on rn_territory_settings for update using (
  distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]));
create policy removes on rn_territory_settings for delete using (distributor_id = (select private.administered()));

create index on rn_territory_settings (distributor_id);

create or replace trigger rn_territory_settings_05_id before update of id on rn_territory_settings for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger that lets only admins change the delivery and the salesperson of a territory. Others who may work there can change the number of its van.
-- It runs after the write: a `before insert` trigger would also see upserts of rows that are on file, and refuse values that stay as they are.
create trigger rn_territory_settings_10_columns after insert or update on rn_territory_settings for each row
  when (private.from_page()) execute function private.guard_territory_settings();
