-- What products cost by each price list, and from which day on (`effective_from`). Of a product's rows on one list, the latest that has begun holds.
-- Prices are in whole cents, like the amounts on documents. Otherwise a customer could sign for one amount and be billed another.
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

-- `private.my_price_lists` answers null if the login may read all price lists, hence `is not false`.
create policy reads on rn_price_list_items for select using (
  distributor_id = (select private.my_distributor()) and (price_list_id = any ((select private.my_price_lists())::uuid[])) is not false);
create policy adds on rn_price_list_items for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin can change the price lists.'));
create policy changes on rn_price_list_items for update using (distributor_id = (select private.administered()));
create policy removes on rn_price_list_items for delete using (distributor_id = (select private.administered()));

-- Reps, sales managers and admins may read what machines cost on the distributor's price list for equipment, even if their territories have other
-- price lists: they need the cost when they lend a machine.
create policy machines on rn_price_list_items for select using (
  distributor_id = (select private.my_distributor()) and (select private.works())
  and price_list_id = (select s.equipment_price_list_id from rn_distributor_settings s where s.distributor_id = private.my_distributor())
  and product_id in (select id from rn_products where kind = 'equipment'));

create index on rn_price_list_items (distributor_id);
create index on rn_price_list_items (product_id, effective_from);

-- Trigger for the prices on price lists: fills in their distributor, and refuses a list or a product of another one.
create trigger rn_pli_fill_dist before insert or update of distributor_id, price_list_id, product_id on rn_price_list_items
  for each row execute function private.pli_fill_dist();
create or replace trigger rn_price_list_items_05_id before update of id on rn_price_list_items for each row when (new.id <> old.id) execute function private.keep_id();
