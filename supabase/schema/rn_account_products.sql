-- One row for each store and part, in walking order. A line that is put away stays, inactive.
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

-- Incentives that were asked for on a line are approved for its store.
create trigger rn_account_products_10_store before update of account_id on rn_account_products for each row
  when (private.from_page()) execute function private.keep_store('This part is on another store''s shelf.');

-- What a call changes of the shelf goes along with it, and can be on its way for days.
create trigger rn_account_products_11_late before update on rn_account_products for each row
  when (private.from_page() and private.is_overtaken(new.updated_at, old.updated_at)) execute function private.keep_later_shelf();

-- An open request goes with its line; a decided one stays as a record.
create trigger rn_account_products_30_requests before delete on rn_account_products
  for each row execute function private.drop_open_spiff_changes();

-- While incentive changes wait for approval, a save leaves the three incentives as they stand and writes the rest. Never a refusal: a page
-- sends the figures it knew, and one approval landing in between must not fail a whole shelf. A part that comes back to the shelf, or onto another
-- line, brings those that it had there last, however it is written: a line that becomes another product's is one of that.
create trigger rn_sc_gate before update of advisor_incentive, tech_incentive, alt_incentive, part_no, product_id on rn_account_products for each row
  when (private.from_page() and (new.advisor_incentive, new.tech_incentive, new.alt_incentive, new.part_no, new.product_id)
    is distinct from (old.advisor_incentive, old.tech_incentive, old.alt_incentive, old.part_no, old.product_id))
  execute function private.keep_incentives();
create trigger rn_sc_gate_new before insert on rn_account_products for each row
  when (private.from_page()) execute function private.keep_incentives();
create trigger rn_account_products_32_requests after update of part_no, product_id on rn_account_products for each row
  when ((new.part_no, new.product_id) is distinct from (old.part_no, old.product_id)) execute function private.rename_open_spiff_changes();

-- A page may have read the catalogue before the product came in, or before its number moved.
create trigger rn_account_products_20_product after insert on rn_account_products
  referencing new table as written for each statement execute function private.resolve_lines();
create trigger rn_account_products_21_product after update on rn_account_products
  referencing old table as was new table as written for each statement execute function private.resolve_lines();
create trigger rn_account_products_30_priced after insert on rn_account_products
  referencing new table as written for each statement execute function private.shelf_priced();
create trigger rn_account_products_31_priced after update on rn_account_products
  referencing old table as was new table as written for each statement execute function private.shelf_priced();
