-- The shelves of all stores: a row for each store and part. `sort` follows the rep's way along the shelf. `active` is false for a part that the store
-- doesn't stock for now: it is off the count sheet then, but keeps its stock level and its prices.
create table rn_account_products (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  part_no text not null,
  product_id uuid,
  par numeric,
  service_label text,
  advisor_incentive numeric,
  tech_incentive numeric,
  alt_incentive numeric,
  container_incentive numeric(12,2),
  additional_parts numeric(12,2),
  labor_time numeric,
  size_gallons numeric,
  qts_per_service numeric,
  retail_price numeric(12,2),
  labor_price numeric(12,2),
  labor_rate numeric,
  markup numeric,
  in_revenue boolean not null default true,
  active boolean not null default true,
  source text not null default 'card' check (source in ('card', 'manual', 'visit')),
  shop_edits jsonb,
  sort integer not null default 0,
  updated_at timestamptz,
  unique (account_id, part_no),
  unique (distributor_id, id),
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id)
);
call private.guard_figures('rn_account_products');
alter table rn_account_products enable row level security;

create policy store_workers on rn_account_products using (distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or (select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts()))) with check (private.check(distributor_id = (select private.my_distributor()) and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())), 'That store is outside your reach.'));

create index on rn_account_products (distributor_id, private.part_name(null, part_no));

create or replace trigger rn_account_products_05_id before update of id on rn_account_products for each row when (new.id <> old.id) execute function private.keep_id();

-- A shelf line can't move to another store. A request to change its incentives goes by the line: approved after the move, it would change them at a
-- store that it wasn't made for.
create trigger rn_account_products_10_store before update of account_id on rn_account_products for each row
  when (private.from_page()) execute function private.keep_store('This part is on another store''s shelf.');

-- Trigger for updates that are older than the shelf line: they change nothing. What a rep changes on the shelf during a call is sent together with
-- the call, and this can be days later.
create trigger rn_account_products_11_late before update on rn_account_products for each row
  when (private.from_page() and private.is_overtaken(new.updated_at, old.updated_at)) execute function private.keep_later_shelf();

-- When a line is taken off a shelf, an open request for other incentives on it is deleted, too. A decided one stays as a record.
create trigger rn_account_products_30_requests before delete on rn_account_products
  for each row execute function private.drop_open_spiff_changes();

-- If the distributor wants changes of incentives approved, and this login can't approve them, a save leaves the three incentives of a shelf line as
-- they are. The other columns are written. The save is not refused, because a page also sends incentives that nobody has touched: if one was approved
-- in the meantime, the whole shelf would fail.
-- A part that comes back to the shelf gets the incentives that it had there last, also if its number is written in another way. So does a line that
-- is changed to another part. A new line whose part was never there gets those that the page sends.
create trigger rn_sc_gate before update of advisor_incentive, tech_incentive, alt_incentive, part_no, product_id on rn_account_products for each row
  when (private.from_page() and (new.advisor_incentive, new.tech_incentive, new.alt_incentive, new.part_no, new.product_id)
    is distinct from (old.advisor_incentive, old.tech_incentive, old.alt_incentive, old.part_no, old.product_id))
  execute function private.keep_incentives();
create trigger rn_sc_gate_new before insert on rn_account_products for each row
  when (private.from_page()) execute function private.keep_incentives();
create trigger rn_account_products_32_requests after update of part_no, product_id on rn_account_products for each row
  when ((new.part_no, new.product_id) is distinct from (old.part_no, old.product_id)) execute function private.rename_open_spiff_changes();

-- Gives shelf lines the product that their part number means, if they are new or were changed to another number or product. What the page has sent
-- may be out of date: a product may have been added or renumbered since the page has read the catalogue.
create trigger rn_account_products_20_product after insert on rn_account_products
  referencing new table as written for each statement execute function private.resolve_lines();
create trigger rn_account_products_21_product after update on rn_account_products
  referencing old table as was new table as written for each statement execute function private.resolve_lines();

-- Trigger for shelf lines: notes in `rn_line_prices` how each line is priced from today on. If a line gets another part number, its earlier prices
-- get that number, too.
-- But if that number means another product, the earlier prices stay with the old one, because the store has sold it at these.
create trigger rn_account_products_30_priced after insert on rn_account_products
  referencing new table as written for each statement execute function private.shelf_priced();
create trigger rn_account_products_31_priced after update on rn_account_products
  referencing old table as was new table as written for each statement execute function private.shelf_priced();
