create table rn_products (
  id uuid not null default gen_random_uuid() primary key,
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
  unique (distributor_id, id),
  unique (distributor_id, part_no)
);
call private.guard_figures('rn_products');
alter table rn_products enable row level security;

create policy reads on rn_products for select using (distributor_id = (select private.my_distributor()));
create policy adds on rn_products for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin can change the catalogue.'));
create policy changes on rn_products for update using (distributor_id = (select private.administered()));
create policy removes on rn_products for delete using (distributor_id = (select private.administered()));

-- The product that a written part number means, if there is one. Found by its name: working out all spellings of a catalogue takes a thousand
-- times as long.
create index on rn_products (distributor_id, private.part_name(null, part_no));
create index on rn_products (distributor_id, private.part_name(null, part_short));

-- The names that written numbers of a part can have. The catalogue is asked only about those: to look up every number of a place takes minutes.
create index on rn_products ((id::text));

-- A product that goes is taken off the lines of calls and paper. Acts at the stores hold those first and then ask for the product, so whoever deletes
-- one waits until they are through.
create trigger rn_products_05_acts before delete on rn_products for each statement execute function private.await_presses();
create or replace trigger rn_products_05_id before update of id on rn_products for each row when (new.id <> old.id) execute function private.keep_id();

-- No page writes `bill_no`. One that a kit took from its short spelling goes when that spelling or the kit does.
create trigger rn_products_10_bill_no before insert or update on rn_products for each row execute function private.keep_bill_no();

-- A kit whose two spellings differ only in leading zeros is billed under the longer one, unless that is another product's own number.
-- Every other billing number is loaded from the accounting system and stays.
create trigger rn_products_30_numbers after insert on rn_products referencing new table as written
  for each statement execute function private.number_kits();
create trigger rn_products_31_numbers after update on rn_products referencing new table as written
  for each statement execute function private.number_kits();

-- A number changes its meaning when a new product takes it, or a short one moves.
create trigger rn_products_40_shelves after insert on rn_products referencing new table as written
  for each statement execute function private.resolve_shelves();
create trigger rn_products_41_shelves after update on rn_products referencing old table as was new table as written
  for each statement execute function private.resolve_shelves();

-- A product that comes in, or gets another spelling, takes over the lines of open calls that were waiting for it: they link themselves. What the
-- manufacturer bills is off the store's own invoice by that.
create trigger rn_products_42_calls after insert on rn_products referencing new table as written
  for each statement execute function private.resolve_open_calls();
create trigger rn_products_42_shelves after delete on rn_products referencing old table as was
  for each statement execute function private.resolve_shelves();
create trigger rn_products_43_calls after update on rn_products referencing old table as was new table as written
  for each statement execute function private.resolve_open_calls();

-- Goods stay their product's when the number that they moved under is corrected, or comes to mean another one: from then on they go by its own.
create trigger rn_products_44_goods after insert on rn_products referencing new table as written
  for each statement execute function private.keep_goods();
create trigger rn_products_45_goods after update on rn_products referencing old table as was new table as written
  for each statement execute function private.keep_goods();
