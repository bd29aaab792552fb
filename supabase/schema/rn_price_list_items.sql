-- Dated prices: of a product's rows on one list the latest that has begun is in force. They are whole cents, as paper is: of any other one the
-- customer would sign for one amount and be billed another.
create table rn_price_list_items (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  price_list_id uuid not null references rn_price_lists on delete cascade,
  product_id uuid not null references rn_products on delete cascade,
  effective_from date not null,
  price numeric(12,2),
  price_source text check (price_source in ('manual', 'master', 'oem')),
  advisor_spiff numeric(12,2),
  tech_spiff numeric(12,2),
  incentive numeric(12,2),
  updated_at timestamptz not null default now(),
  unique (price_list_id, product_id, effective_from)
);
call private.guard_figures('rn_price_list_items');
alter table rn_price_list_items enable row level security;

-- No lists named means that all are carried, hence `is not false`.
create policy reads on rn_price_list_items for select using (
  distributor_id = (select private.my_distributor()) and (price_list_id = any ((select private.my_price_lists())::uuid[])) is not false);
create policy adds on rn_price_list_items for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin can change the price lists.'));
create policy changes on rn_price_list_items for update using (distributor_id = (select private.administered()));
create policy removes on rn_price_list_items for delete using (distributor_id = (select private.administered()));

-- What a machine cost is asked at every store, whatever lists its territory carries.
create policy machines on rn_price_list_items for select using (
  distributor_id = (select private.my_distributor()) and (select private.works())
  and price_list_id = (select s.equipment_price_list_id from rn_distributor_settings s where s.distributor_id = private.my_distributor())
  and product_id in (select id from rn_products where kind = 'equipment'));

create index on rn_price_list_items (distributor_id);
create index on rn_price_list_items (product_id, effective_from);

create trigger rn_pli_fill_dist before insert or update of distributor_id, price_list_id, product_id on rn_price_list_items
  for each row execute function private.pli_fill_dist();
create or replace trigger rn_price_list_items_05_id before update of id on rn_price_list_items for each row when (new.id <> old.id) execute function private.keep_id();
