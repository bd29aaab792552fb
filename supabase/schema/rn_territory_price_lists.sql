-- The price lists that a territory carries. A territory without any rows carries all lists.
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

-- Trigger for columns such as `created_by`, which its arguments name: a page can only write the id of its own login there.
-- It has to be an `after` trigger. One that fires before an insert would also refuse an upsert that leaves a colleague's id as it is.
create trigger rn_territory_price_lists_10_login after insert or update on rn_territory_price_lists for each row
  execute function private.own_login('created_by');
