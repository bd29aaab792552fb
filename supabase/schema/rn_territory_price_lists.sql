-- The price lists a territory carries; one without rows carries every list.
create table rn_territory_price_lists (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  territory_id uuid not null,
  price_list_id uuid not null references rn_price_lists on delete cascade,
  created_by uuid,
  unique (territory_id, price_list_id),
  foreign key (distributor_id, territory_id) references territories(distributor_id, id) on delete cascade
);
alter table rn_territory_price_lists enable row level security;

create policy reads on rn_territory_price_lists for select using (
  distributor_id = (select private.my_distributor()) and (select private.works()));
create policy adds on rn_territory_price_lists for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin sets the price lists a territory carries.'));
create policy changes on rn_territory_price_lists for update using (distributor_id = (select private.administered()));
create policy removes on rn_territory_price_lists for delete using (distributor_id = (select private.administered()));
create policy tenant on rn_territory_price_lists as restrictive with check (private.check(
  territory_id = any ((select private.worked_territories())::uuid[]) and price_list_id in (select id from rn_price_lists),
  'That territory or price list belongs to another distributor.'));

create index on rn_territory_price_lists (distributor_id);
create index on rn_territory_price_lists (price_list_id);

create or replace trigger rn_territory_price_lists_05_id before update of id on rn_territory_price_lists for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger, `after insert or update`, for the columns in its arguments: a page records who did something under its own login only.
-- After the write, because a `before insert` also sees upserts that leave a colleague's name as it stands.
create trigger rn_territory_price_lists_10_login after insert or update on rn_territory_price_lists for each row
  execute function private.own_login('created_by');
