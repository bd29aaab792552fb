-- What a kit contains.
create table rn_product_components (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  parent_id uuid not null references rn_products on delete cascade,
  component_part_no text not null,
  qty numeric not null default 1 check (qty > 0),
  "position" integer not null,
  resolved_id uuid,
  unique (parent_id, "position"),
  foreign key (distributor_id, resolved_id) references rn_products(distributor_id, id) on delete set null (resolved_id)
);
call private.guard_figures('rn_product_components');
alter table rn_product_components enable row level security;

create policy reads on rn_product_components for select using (distributor_id = (select private.my_distributor()));
create policy adds on rn_product_components for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin can change the catalogue.'));
create policy changes on rn_product_components for update using (distributor_id = (select private.administered()));
create policy removes on rn_product_components for delete using (distributor_id = (select private.administered()));

create index on rn_product_components (distributor_id);

create or replace trigger rn_product_components_05_id before update of id on rn_product_components for each row when (new.id <> old.id) execute function private.keep_id();

-- A part in a kit belongs to the kit's distributor. A new one comes last in the kit's list, unless it has a `position`.
create trigger rn_product_components_20_distributor before insert or update of parent_id, distributor_id on rn_product_components
  for each row execute function private.follow_kit();

-- A product is a kit (`is_kit`) as long as it contains parts. The database writes that: if two people change the contents at once, neither of their
-- pages knows whether any are left.
create trigger rn_product_components_30_kit after insert or delete on rn_product_components
  for each row execute function private.tell_kit();
