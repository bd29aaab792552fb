-- Products and what they cost: the catalogue, its kits, the price lists and their dated prices.

create table rn_products (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  part_no text not null check (part_no ~ '\S'),
  part_short text,
  description text,
  category text,
  size text,
  size_oz numeric,
  treat_gallons numeric,
  case_qty integer check (case_qty > 0),
  contains_raw text,
  is_kit boolean not null default false,
  oem text,
  special_order boolean not null default false,
  kind text not null default 'product' check (kind in ('product', 'equipment', 'promo')),
  report_as text,
  bill_no text,
  updated_at timestamptz not null default now(),
  unique (distributor_id, part_no)
);

alter table rn_products enable row level security;
create policy reads on rn_products for select using (distributor_id = (select private.my_distributor()));
call private.admins_write('rn_products', 'Only a distributor admin can change the catalogue.');

-- The name that all spellings of a part share. That is `catalogued`, the product's number in the catalog. If this is null, it is the `written` number
-- in capitals, without white space and leading zeros.
create function private.part_name(catalogued text, written text) returns text language sql immutable parallel safe as $$
  select coalesce(catalogued, regexp_replace(private.part_key(written), '^0+(?=.)', '')) $$;

-- Which product a part number means, by each way to write it (`k`, as `private.part_key` answers it). If a number fits several products, it means the
-- one whose `part_no` it is, or else the one whose `part_short` it is. Products whose number has other leading zeros come last, because two products
-- may have numbers that differ in nothing else. `ambiguous`: several products fit equally well.
create view rn_part_canon with (security_invoker = true) as
with form as (
  select distributor_id, id, part_no, description, part_no as written, 1 as tier from rn_products
  union all
  select distributor_id, id, part_no, description, part_short, 2 from rn_products
), key as (
  select distributor_id, id, part_no, description, private.part_name(null, written) as name, s.k, s.tier
  from form, lateral (
    select private.part_key(written), form.tier union all
    select zeros || private.part_name(null, written), 3 from (values (''), ('0'), ('00')) z (zeros)) s (k, tier)
), best as (
  select *, min(tier) over (partition by distributor_id, name, k) as top from key where name <> ''
)
select distinct on (distributor_id, name, k) distributor_id, k, id as product_id, part_no, description,
       min(id::text) over w <> max(id::text) over w as ambiguous, name
from best where tier = top
window w as (partition by distributor_id, name, k)
order by distributor_id, name, k, best.part_no, id;

-- For `private.product_of`, which finds a part number by its name (`private.part_name`).
create index on rn_products (distributor_id, private.part_name(null, part_no));
create index on rn_products (distributor_id, private.part_name(null, part_short));
-- The product that a written part number means; no row if there is none, or if the number is ambiguous. `rn_part_canon` is searched by name
-- (`private.part_name`): without that, working out all spellings of the catalog would take a thousand times as long.
create function private.product_of(written text, distributor uuid default private.my_distributor()) returns setof rn_products
language plpgsql stable security definer rows 1 set search_path = public, pg_temp set plan_cache_mode = force_generic_plan as $$
begin
  return query
    select p.* from rn_part_canon c join rn_products p on p.id = c.product_id
    where c.distributor_id = distributor and c.name = private.part_name(null, written) and c.k = private.part_key(written) and not c.ambiguous;
end $$;

-- What identifies a part, so that lines about the same part can be matched: the id of its product or, if there is none, the name of its number
-- (`private.part_name`). `product`: null if the line doesn't name its product; then the `written` number tells which one it is.
-- Use this wherever parts are compared. Their numbers alone can't tell, because 12 and 0012 may be one product or two.
create function private.part_of(product uuid, written text, distributor uuid) returns text language plpgsql stable as $$
begin
  if product is not null then return product; end if;
  return coalesce((select id::text from private.product_of(written, distributor)), private.part_name(null, written));
end $$;

-- For `private.names_of`, which compares a product's id as a text.
create index on rn_products ((id::text));
-- The names (`private.part_name`) that the numbers of a part can have. `part`: as `private.part_of` answers it. A search for a part first picks the
-- rows with such a name, and looks up the product only for these. To look it up for every row of a van or a warehouse would take minutes.
create function private.names_of(part text) returns text[] language plpgsql stable as $$
begin
  return array(
    select private.part_name(null, written) from rn_products p, unnest(array[p.part_no, p.part_short]) written where p.id::text = part) || part;
end $$;

-- Trigger for `bill_no`, the number under which a product is billed. Pages can't write it. If a kit is billed under its `part_short`, it loses this
-- number when `part_short` changes, or when the product is no kit any more.
create function private.keep_bill_no() returns trigger language plpgsql as $$
begin
  if private.from_page() then new.bill_no := old.bill_no; end if;
  if old.is_kit and old.bill_no = old.part_short and (new.part_short, new.is_kit) is distinct from (old.part_short, old.is_kit) then
    new.bill_no := null;
  end if;
  return new;
end $$;
create trigger rn_products_10_bill_no before insert or update on rn_products for each row execute function private.keep_bill_no();

-- Trigger that sets the number under which kits are billed (`bill_no`). If a kit's `part_no` and `part_short` differ only in leading zeros, it is
-- billed under the longer one, unless that is another product's `part_no`.
-- All other billing numbers are loaded from the accounting system, and stay.
create function private.number_kits() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  distributor uuid;
begin
  for distributor in select distinct distributor_id from written loop
    update rn_products k set bill_no = n.bill_no
    from (
      select k.id, case when not exists (
        select from rn_products o where o.distributor_id = distributor and o.part_no = l.longer and o.id <> k.id) then l.longer end as bill_no
      from rn_products k, lateral (select case when length(k.part_short) > length(k.part_no) then k.part_short else k.part_no end as longer) l
      where k.distributor_id = distributor and k.is_kit and k.part_short <> k.part_no and ltrim(k.part_short, '0') = ltrim(k.part_no, '0')
    ) n
    where k.id = n.id and k.bill_no is distinct from n.bill_no and (k.bill_no is null or k.bill_no in (k.part_no, k.part_short));
  end loop;
  return null;
end $$;
create trigger rn_products_30_numbers after insert on rn_products referencing new table as written
  for each statement execute function private.number_kits();
create trigger rn_products_31_numbers after update on rn_products referencing new table as written
  for each statement execute function private.number_kits();

-- Trigger that makes the deletion of a product wait until all acts at stores are over (`private.hold`). The deletion takes the product off the lines
-- of calls and documents. Acts lock these lines first and the product afterwards, so the two could otherwise wait for each other.
create function private.await_presses() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform pg_advisory_xact_lock(hashtextextended('cash ' || id, 0))
  from (select id from territories where distributor_id = private.my_distributor() order by id) t;
  return null;
end $$;
create trigger rn_products_05_acts before delete on rn_products for each statement execute function private.await_presses();

-- What a kit contains.
create table rn_product_components (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  parent_id uuid not null references rn_products on delete cascade,
  component_part_no text not null,
  qty numeric not null default 1 check (qty > 0),
  position integer not null,
  resolved_id uuid references rn_products on delete set null,
  unique (parent_id, position)
);
create index on rn_product_components (distributor_id);

alter table rn_product_components enable row level security;
create policy reads on rn_product_components for select using (distributor_id = (select private.my_distributor()));
call private.admins_write('rn_product_components', 'Only a distributor admin can change the catalogue.');

create function private.follow_kit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.distributor_id := coalesce((select distributor_id from rn_products where id = new.parent_id), new.distributor_id);
  return new;
end $$;
create trigger rn_product_components_20_distributor before insert or update of parent_id, distributor_id on rn_product_components
  for each row execute function private.follow_kit();

-- The distributor's price lists. A store pays by one of them (`price_list_id` in `rn_account_settings`).
create table rn_price_lists (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  name text not null,
  oem boolean not null default false,
  source_sheet text,
  imported_at timestamptz,
  unique (distributor_id, name)
);

alter table rn_price_lists enable row level security;
create policy reads on rn_price_lists for select using (
  (select private.works() or private.my_role() = 'warehouse_manager') and distributor_id = (select private.my_distributor()));
call private.admins_write('rn_price_lists', 'Only a distributor admin can change the price lists.');

-- What products cost by each price list, and from which day on (`effective_from`). Of a product's rows on one list, the latest that has begun holds.
-- Prices are in whole cents, like the amounts on documents. Otherwise a customer could sign for one amount and be billed another.
create table rn_price_list_items (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  price_list_id uuid not null references rn_price_lists on delete cascade,
  product_id uuid not null references rn_products on delete cascade,
  effective_from date not null,
  price numeric(12, 2),
  price_source text check (price_source in ('manual', 'master', 'oem')),
  advisor_spiff numeric(12, 2),
  tech_spiff numeric(12, 2),
  incentive numeric(12, 2),
  updated_at timestamptz not null default now(),
  unique (price_list_id, product_id, effective_from)
);
create index on rn_price_list_items (distributor_id);
create index on rn_price_list_items (product_id, effective_from);

alter table rn_price_list_items enable row level security;
-- `private.my_price_lists` answers null if the login may read all price lists, hence `is not false`.
create policy reads on rn_price_list_items for select using (
  distributor_id = (select private.my_distributor()) and (price_list_id = any ((select private.my_price_lists())::uuid[])) is not false);
call private.admins_write('rn_price_list_items', 'Only a distributor admin can change the price lists.');

-- Trigger for the prices on price lists: fills in their distributor, and refuses a list or a product of another one.
create function private.pli_fill_dist() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  lists uuid := (select distributor_id from rn_price_lists where id = new.price_list_id);
  products uuid := (select distributor_id from rn_products where id = new.product_id);
begin
  new.distributor_id := coalesce(new.distributor_id, lists);
  -- If there is no such price list or product, this lets the row pass: the foreign key refuses it.
  perform private.check((new.distributor_id <> lists or new.distributor_id <> products) is not true,
    'That price list or product belongs to another distributor.');
  return new;
end $$;
create trigger rn_pli_fill_dist before insert or update of distributor_id, price_list_id, product_id on rn_price_list_items
  for each row execute function private.pli_fill_dist();

-- The prices that hold today: one row for each price list and product. The newest row counts, even if it has no price.
create view rn_current_prices with (security_invoker = true) as
select distinct on (i.price_list_id, i.product_id) i.id, i.price_list_id, i.product_id, i.price, i.price_source,
       i.advisor_spiff, i.tech_spiff, i.incentive, i.effective_from
from rn_price_list_items i
join (select id, private.today(id) as today from distributors offset 0) d on d.id = i.distributor_id
where i.effective_from <= d.today
order by i.price_list_id, i.product_id, i.effective_from desc;

-- Every price that there was, and the day from which the next one has taken its place.
create view rn_dated_prices with (security_invoker = true) as
select price_list_id, product_id, price, incentive, effective_from,
       lead(effective_from) over (partition by price_list_id, product_id order by effective_from) as until
from rn_price_list_items;
