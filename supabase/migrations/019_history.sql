-- The purchases and sales of the years before this system, and what reports lay over them.
-- A tool with the service key loads the three history tables; pages only read them.

create procedure private.reports_read(rows_of regclass) language plpgsql as $$
begin
  execute format($rule$
    create policy reads on %s for select using (distributor_id = (select private.my_distributor()) and (
      (select private.is_admin() or rn_can('report_all_territories'))
      or territory_id = any ((select private.my_territories())::uuid[]) or account_id in (select * from private.my_accounts()))) $rule$, rows_of);
end $$;

create table rn_history_months (
  id bigint generated always as identity primary key,
  distributor_id uuid not null references distributors,
  territory_code text,
  territory_id uuid references territories on delete set null,
  dealer_name text not null,
  account_id uuid references accounts on delete set null,
  year integer not null,
  month integer not null check (month between 1 and 12),
  visits numeric,
  units numeric,
  cost numeric,
  cost_incentive numeric,
  segment text check (segment in ('dealership', 'independent')),
  manufacturer text,
  dealer_group text,
  unique nulls not distinct (distributor_id, territory_code, dealer_name, year, month)
);
create index on rn_history_months (account_id);
create index on rn_history_months (territory_id);

alter table rn_history_months enable row level security;
call private.reports_read('rn_history_months');

create view rn_history_visit_months with (security_invoker = true) as
select territory_code, dealer_name, account_id, year, month, visits, units, cost from rn_history_months;

create table rn_history_products (
  id bigint generated always as identity primary key,
  distributor_id uuid not null references distributors,
  territory_code text,
  territory_id uuid references territories on delete set null,
  dealer_name text not null,
  account_id uuid references accounts on delete set null,
  year integer not null,
  product_code text,
  product_name text,
  monthly numeric[],
  total numeric,
  price numeric,
  units numeric,
  unit_cost numeric,
  unique nulls not distinct (distributor_id, territory_code, dealer_name, product_code, product_name, year)
);
create index on rn_history_products (account_id);
create index on rn_history_products (territory_id);

alter table rn_history_products enable row level security;
call private.reports_read('rn_history_products');

create table rn_history_visits (
  id bigint generated always as identity primary key,
  distributor_id uuid not null references distributors,
  territory_code text,
  territory_id uuid references territories on delete set null,
  dealer_name text not null,
  account_id uuid references accounts on delete set null,
  visit_date date not null,
  units numeric,
  cost numeric,
  cost_incentive numeric
);
create index on rn_history_visits (territory_code, dealer_name, visit_date);
create index on rn_history_visits (account_id, visit_date);
create index on rn_history_visits (territory_id, visit_date);
create index on rn_history_visits (distributor_id, visit_date);

alter table rn_history_visits enable row level security;
call private.reports_read('rn_history_visits');

-- The version of each distributor's history: any change to what the bundle holds raises it. No login reads it.
create table rn_history_loads (
  distributor_id uuid primary key references distributors,
  version bigint not null,
  loaded_at timestamptz not null
);
alter table rn_history_loads enable row level security;

create function private.history_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_history_loads as l select distinct distributor_id, 1, now() from touched
  on conflict (distributor_id) do update set version = l.version + 1, loaded_at = excluded.loaded_at;
  return null;
end $$;
create trigger rn_history_months_30_added after insert on rn_history_months referencing new table as touched
  execute function private.history_moved();
create trigger rn_history_months_30_changed after update on rn_history_months referencing new table as touched
  execute function private.history_moved();
create trigger rn_history_months_30_gone after delete on rn_history_months referencing old table as touched
  execute function private.history_moved();
create trigger rn_history_products_30_added after insert on rn_history_products referencing new table as touched
  execute function private.history_moved();
create trigger rn_history_products_30_changed after update on rn_history_products referencing new table as touched
  execute function private.history_moved();
create trigger rn_history_products_30_gone after delete on rn_history_products referencing old table as touched
  execute function private.history_moved();

-- Equal answers mean the same bundle: the reach counts as well, so a copy made before a login lost a territory no longer matches.
create function rn_history_version() returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select l.version || '.' || md5(concat_ws('|', private.my_role(), rn_can('report_all_territories'),
    (select string_agg(t::text, ',' order by t) from unnest(private.my_territories()) t),
    (select string_agg(a::text, ',' order by a) from private.my_accounts() a)))
  from rn_history_loads l where l.distributor_id = private.my_distributor() $$;

-- The whole history that the caller may read. Values by position: names on every row would multiply its megabytes.
create function rn_history_bundle() returns json language sql stable as $$
  select json_build_object(
    'vm', (select coalesce(json_agg(json_build_array(territory_code, territory_id, dealer_name, account_id, year, month, visits, units, cost,
                                                     cost_incentive, segment, manufacturer, dealer_group) order by id), '[]')
           from rn_history_months),
    'rv', (select coalesce(json_agg(json_build_array(territory_code, territory_id, dealer_name, account_id, year, product_code, product_name,
                                                     monthly, total, price, units, unit_cost) order by id), '[]')
           from rn_history_products)) $$;

-- The system's own purchases since a store's last call in the history, so that no month counts twice.
create function rn_report_live_months(p_with_test boolean) returns json
language sql stable security definer set search_path = public, pg_temp as $$
  with store as materialized (
    select a.id, a.name, a.territory_id from accounts a
    where a.id in (select * from private.my_accounts())
      and not exists (select from rn_account_settings s where s.account_id = a.id and s.internal_kind is not null)
  ), dealer as (
    select distinct account_id, coalesce(territory_code, '') as code, dealer_name from rn_history_months
    where distributor_id = (select private.my_distributor()) and account_id is not null
  ), sheet as (
    select account_id, coalesce(territory_code, '') as code, dealer_name, max(visit_date) as last from rn_history_visits
    where distributor_id = (select private.my_distributor()) group by 1, 2, 3
  ), called as (
    select account_id, max(last) as last from (
      select account_id, last from sheet
      union all
      select d.account_id, last from sheet join dealer d using (code, dealer_name)
    ) c group by account_id
  ), month as (
    select s.id, date_trunc('month', i.doc_date::timestamp) as month, count(*) as docs, sum(t.net_amount) as cost, sum(t.amount) as cost_incentive
    from store s
    join rn_invoices i on i.account_id = s.id
    -- Read in one go: looked up document by document, the totals of a whole distributor take twice as long.
    join (select * from rn_invoice_totals offset 0) t on t.invoice_id = i.id
    left join called c on c.account_id = s.id
    where i.kind = 'product' and (i.product_kind is null or i.product_kind = 'product')
      and (i.signed_at is not null or i.signed_on_paper) and i.delivered_at is not null and i.status <> 'void' and i.voided_at is null
      and (p_with_test or not i.is_test)
      and i.doc_date > coalesce(c.last, '-infinity')
    group by s.id, 2
  )
  select coalesce(json_agg(json_build_array(territory_id, id, name, extract(year from month)::integer, extract(month from month)::integer, docs, cost,
                                            cost_incentive) order by name, id, month), '[]')
  from month join store using (id) $$;

create table rn_history_price_adjust (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_code text,
  dealer_name text not null,
  product_code text,
  year integer not null,
  service_price numeric not null check (service_price > 0),
  cost numeric,
  parts numeric,
  labor_hours numeric,
  labor_rate numeric,
  markup numeric,
  note text,
  adjusted_by uuid not null,
  adjusted_at timestamptz not null,
  unique nulls not distinct (distributor_id, territory_code, dealer_name, product_code, year)
);

-- The dealers whose sales the caller reads.
create function private.dealers_read() returns table (territory_code text, dealer_name text) language sql stable as $$
  select distinct coalesce(territory_code, ''), dealer_name from rn_history_products $$;

-- With a dealer's sales go its corrections; working logins write them.
alter table rn_history_price_adjust enable row level security;
create policy reads on rn_history_price_adjust for select
  using ((coalesce(territory_code, ''), dealer_name) in (select * from private.dealers_read())
         and distributor_id = (select private.my_distributor()));
create policy workers_write on rn_history_price_adjust
  using ((select private.works()) and (coalesce(territory_code, ''), dealer_name) in (select * from private.dealers_read())
         and distributor_id = (select private.my_distributor()))
  with check (private.check((select private.works()) and (coalesce(territory_code, ''), dealer_name) in (select * from private.dealers_read())
                            and distributor_id = (select private.my_distributor()), 'Your login may not correct the prices of this dealer.'));
create trigger rn_history_price_adjust_10_login after insert or update on rn_history_price_adjust
  for each row execute function private.own_login('adjusted_by');

create table rn_report_groups (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  name text not null check (btrim(name) <> ''),
  members text[] not null,
  updated_at timestamptz not null default now(),
  created_by uuid
);
create index on rn_report_groups (distributor_id);

alter table rn_report_groups enable row level security;
create policy reads on rn_report_groups for select
  using (distributor_id = (select private.my_distributor()) and not (select private.is_store()));
create policy workers_write on rn_report_groups
  using ((select private.works()) and distributor_id = (select private.my_distributor()))
  with check (private.check((select private.works()) and distributor_id = (select private.my_distributor()),
                            'Your login may not change report groups.'));
create trigger rn_report_groups_10_login after insert or update on rn_report_groups
  for each row execute function private.own_login('created_by');
