-- How many repairs a store's customers have paid for themselves (customer-pay repair orders), by ranges of days that never overlap.
create table rn_shop_cpro (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  from_date date not null,
  to_date date not null,
  ro_count integer not null check (ro_count >= 0),
  exclude using gist (account_id with =, daterange(from_date, to_date, '[]') with &&),
  check (to_date >= from_date)
);
call private.guard_figures('rn_shop_cpro');
alter table rn_shop_cpro enable row level security;

create policy reads on rn_shop_cpro for select using (account_id in (select * from private.my_accounts()));
create policy own_store_adds on rn_shop_cpro for insert
  with check (private.check(account_id = (select private.my_home_store()) and distributor_id = (select private.my_distributor()),
                            'Only the store''s own login can change this.'));
create policy own_store_removes on rn_shop_cpro for delete using (account_id = (select private.my_home_store()));

create or replace trigger rn_shop_cpro_05_id before update of id on rn_shop_cpro for each row when (new.id <> old.id) execute function private.keep_id();
