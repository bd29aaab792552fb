-- The distributor's price lists. A store pays by one of them (`price_list_id` in `rn_account_settings`).
create table rn_price_lists (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  name text not null,
  oem boolean not null default false,
  source_sheet text,
  imported_at timestamptz,
  unique (distributor_id, id),
  unique (distributor_id, name)
);
call private.guard_figures('rn_price_lists');
alter table rn_price_lists enable row level security;

create policy reads on rn_price_lists for select using (
  (select private.works() or private.my_role() = 'warehouse_manager') and distributor_id = (select private.my_distributor()));
create policy adds on rn_price_lists for insert with check (private.check(distributor_id = (select private.administered()), 'Only a distributor admin can change the price lists.'));
create policy changes on rn_price_lists for update using (distributor_id = (select private.administered()));
create policy removes on rn_price_lists for delete using (distributor_id = (select private.administered()));

create or replace trigger rn_price_lists_05_id before update of id on rn_price_lists for each row when (new.id <> old.id) execute function private.keep_id();
