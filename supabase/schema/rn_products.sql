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

-- For `private.product_of`, which finds a part number by its name (`private.part_name`).
create index on rn_products (distributor_id, private.part_name(null, part_no));
create index on rn_products (distributor_id, private.part_name(null, part_short));

-- For `private.names_of`, which compares a product's id as a text.
create index on rn_products ((id::text));

-- Trigger that makes the deletion of a product wait until all acts at stores are over (`private.hold`). The deletion takes the product off the lines
-- of calls and documents. Acts lock these lines first and the product afterwards, so the two could otherwise wait for each other.
create trigger rn_products_05_acts before delete on rn_products for each statement execute function private.await_presses();
create or replace trigger rn_products_05_id before update of id on rn_products for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for `bill_no`, the number under which a product is billed. Pages can't write it. If a kit is billed under its `part_short`, it loses this
-- number when `part_short` changes, or when the product is no kit any more.
create trigger rn_products_10_bill_no before insert or update on rn_products for each row execute function private.keep_bill_no();

-- Trigger that sets the number under which kits are billed (`bill_no`). If a kit's `part_no` and `part_short` differ only in leading zeros, it is
-- billed under the longer one, unless that is another product's `part_no`.
-- All other billing numbers are loaded from the accounting system, and stay.
create trigger rn_products_30_numbers after insert on rn_products referencing new table as written
  for each statement execute function private.number_kits();
create trigger rn_products_31_numbers after update on rn_products referencing new table as written
  for each statement execute function private.number_kits();

-- Gives shelf lines the right product after products were added, deleted or renumbered: the part number of a line may mean another one then.
create trigger rn_products_40_shelves after insert on rn_products referencing new table as written
  for each statement execute function private.resolve_shelves();
create trigger rn_products_41_shelves after update on rn_products referencing old table as was new table as written
  for each statement execute function private.resolve_shelves();

-- When products are added or renumbered, lines of open calls that had no product may get one. Their `product_id` is written as null again, and
-- `private.keep_visit_line` then looks for the product. The open paper of these calls is rewritten, because parts that the manufacturer bills belong
-- on a document of their own.
create trigger rn_products_42_calls after insert on rn_products referencing new table as written
  for each statement execute function private.resolve_open_calls();
create trigger rn_products_42_shelves after delete on rn_products referencing old table as was
  for each statement execute function private.resolve_shelves();
create trigger rn_products_43_calls after update on rn_products referencing old table as was new table as written
  for each statement execute function private.resolve_open_calls();

-- If a part number is corrected, or comes to mean another product, movements under it get the number that their own product has now. So goods stay
-- with their product.
create trigger rn_products_44_goods after insert on rn_products referencing new table as written
  for each statement execute function private.keep_goods();
create trigger rn_products_45_goods after update on rn_products referencing old table as was new table as written
  for each statement execute function private.keep_goods();
