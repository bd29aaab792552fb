-- What dealers bought and sold in the years before this system, and what people add to it in reports: corrected prices, and groups of dealers.
-- A tool with the service key fills `rn_history_months`, `rn_history_products` and `rn_history_visits`. Pages only read them.

-- Adds a row rule to a table with the history of earlier years (`rows_of`). Admins and people with the capability `report_all_territories` read all
-- rows, others those of their territories and stores.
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
create index on rn_history_visits (dealer_name, visit_date);

alter table rn_history_visits enable row level security;
call private.reports_read('rn_history_visits');

-- Trigger that takes a store's history along when the store goes to another territory. If only the store's name changes, the trigger still writes
-- the rows of its history, as they were. This raises the history's version, so that devices read `rn_history_bundle` again, which has the name.
create function private.carry_history() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_history_months set territory_id = new.territory_id where account_id = new.id;
  update rn_history_products set territory_id = new.territory_id where account_id = new.id;
  update rn_history_visits set territory_id = new.territory_id where account_id = new.id;
  return null;
end $$;
create trigger accounts_60_history after update of name, territory_id on accounts for each row
  when ((old.name, old.territory_id) is distinct from (new.name, new.territory_id)) execute function private.carry_history();

-- The version of each distributor's history of earlier years. Every write to `rn_history_months` or `rn_history_products` raises it. No login reads
-- this table: pages ask `rn_history_version`.
create table rn_history_loads (
  distributor_id uuid primary key references distributors,
  version bigint not null,
  loaded_at timestamptz not null
);
alter table rn_history_loads enable row level security;

-- Trigger that raises the version of a distributor's history (`rn_history_loads`), so that devices read the history again.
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

-- Whether each store is a `dealership` or `independent`, by the name of its account type. Stores without a type are missing here: for them, reports
-- take what the history of earlier years says, or guess.
create function private.segments() returns table (account_id uuid, segment text)
language sql stable security definer set search_path = public, pg_temp as $$
  select s.account_id, case when t.name ~* 'independent' then 'independent' else 'dealership' end
  from rn_account_settings s join rn_account_types t on t.id = s.account_type_id
  where s.distributor_id = private.my_distributor() $$;

-- Equal answers mean the same bundle: the reach counts as well, so a copy made before a login lost a territory no longer matches.
create function rn_history_version() returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select l.version || '.' || md5(concat_ws('|', private.my_role(), rn_can('report_all_territories'),
    (select string_agg(t::text, ',' order by t) from unnest(private.my_territories()) t),
    (select string_agg(a::text, ',' order by a) from private.my_accounts() a),
    (select string_agg(s.account_id || s.segment, ',' order by s.account_id) from private.segments() s)))
  from rn_history_loads l where l.distributor_id = private.my_distributor() $$;

-- Answers one part of the history of earlier years, as far as the caller may read it. Pages draw the first part while the second, many times as
-- large, is on its way.
--   `vm`  what each dealer bought in each month; its manufacturer and its group are those of its last row
--   `rv`  what each dealer reported selling, by year and product
-- Each dealer is a list of values without names: repeated for every dealer and product, names would multiply the megabytes. The last value is what
-- the dealer's store is called today.
create function rn_history_bundle(p_part text) returns json language sql stable as $$
  select case p_part
    when 'vm' then (
      select coalesce(json_agg(json_build_array(l.territory_code, coalesce(a.territory_id, l.territory_id), l.dealer_name, l.account_id, coalesce(s.segment, l.segment), l.manufacturer,
                                                l.dealer_group, d.months, d.visits, d.cost, a.name) order by d.first), '[]')
      from (
        select min(id) as first, max(id) as last, array_agg(year * 100 + month) as months, array_agg(visits) as visits, array_agg(cost) as cost
        from rn_history_months group by territory_code, dealer_name) d
      join rn_history_months l on l.id = d.last
      left join private.segments() s on s.account_id = l.account_id
      left join accounts a on a.id = l.account_id)
    when 'rv' then (
      select coalesce(json_agg(json_build_array(territory_code, coalesce(a.territory_id, d.territory_id), dealer_name, account_id, products, a.name)
                               order by first), '[]')
      from (
        select territory_code, territory_id, dealer_name, account_id, min(id) as first,
               json_agg(json_build_array(year, product_code, product_name, monthly, total, price, units, unit_cost) order by id) as products
        from rn_history_products group by territory_code, territory_id, dealer_name, account_id) d
      left join accounts a on a.id = d.account_id) end $$;

-- The sums that a transaction has to add up anew, because it has changed their rows: `purchases` are in `private.purchase_years`, `shelf` in
-- `rn_shelf_years`. The transaction does that at its end. So it adds up each sum only once, and others don't wait long for its locks.
create table private.due_sums (
  by_transaction xid8 not null default pg_current_xact_id(),
  account_id uuid not null,
  year integer not null,
  what text not null check (what in ('purchases', 'shelf')),
  primary key (by_transaction, account_id, year, what)
);

-- Trigger that adds up a transaction's `private.due_sums` at its end. It runs for each row, but the first run adds up all of them. It does so in the
-- same order in every transaction: otherwise two could wait for each other.
create function private.add_up_due() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  due record;
begin
  for due in
    with due as (delete from private.due_sums where by_transaction = new.by_transaction returning account_id, year, what)
    select * from due order by account_id, year, what
  loop
    -- Two transactions may add up the same store's sums. The second waits here, and then sees what the first has written.
    perform pg_advisory_xact_lock(hashtextextended('sums ' || due.account_id, 0));
    if due.what = 'shelf' then
      perform private.keep_shelf(due.account_id, due.year);
    else
      perform private.keep_purchases(due.account_id, due.year);
    end if;
  end loop;
  return null;
end $$;
create constraint trigger due_sums_add_up after insert on private.due_sums deferrable initially deferred
  for each row execute function private.add_up_due();

-- What each store bought in a year on this system's documents. Each list has a value for each month: how many documents there were, and what they
-- cost without the incentive. `all_documents` and `all_cost` include test documents. Documents up to the store's last call in `rn_history_visits`
-- don't count: those purchases are in the history of earlier years. The sums are kept, because no report could add up the documents of many years in
-- time.
create table private.purchase_years (
  account_id uuid not null,
  year integer not null,
  documents integer[] not null,
  cost numeric[] not null,
  all_documents integer[] not null,
  all_cost numeric[] not null,
  primary key (account_id, year)
);

-- Whether a document is a purchase of products that was signed and handed over. Machines and promotions don't count.
create function private.is_purchase(document rn_invoices) returns boolean language sql immutable parallel safe as $$
  select document.kind = 'product' and (document.product_kind is null or document.product_kind = 'product')
    and (document.signed_at is not null or document.signed_on_paper) and document.delivered_at is not null
    and document.status <> 'void' and document.voided_at is null $$;

-- Adds up anew what a store bought in a year, month by month (`private.purchase_years`).
create function private.keep_purchases(store uuid, in_year integer) returns void language plpgsql as $$
declare
  -- The day of the store's last call in the history of earlier years. What it bought until then is counted there, so documents count here from the
  -- next day on. Most calls in the history name only a dealer: `rn_history_months` tells which dealer is this store.
  called date := (
    select max(visit_date) from (
      select max(visit_date) as visit_date from rn_history_visits where account_id = store
      union all
      select v.visit_date from rn_history_visits v
      join (select distinct distributor_id, territory_code, dealer_name from rn_history_months where account_id = store) d
        using (distributor_id, dealer_name)
      where coalesce(v.territory_code, '') = coalesce(d.territory_code, '')) c);
begin
  delete from private.purchase_years where account_id = store and year = in_year;
  insert into private.purchase_years
  select store, in_year, array_agg(coalesce(documents, 0) order by n), array_agg(coalesce(cost, 0) order by n),
         array_agg(coalesce(all_documents, 0) order by n), array_agg(coalesce(all_cost, 0) order by n)
  from generate_series(1, 12) n
  left join (
    select extract(month from doc_date) as n, count(*) filter (where not is_test)::integer as documents,
           sum(net_amount) filter (where not is_test) as cost, count(*)::integer as all_documents, sum(net_amount) as all_cost
    from rn_invoices i join rn_invoice_totals t on t.invoice_id = i.id
    where i.account_id = store and doc_date between greatest(make_date(in_year, 1, 1), called + 1) and make_date(in_year, 12, 31)
      and private.is_purchase(i)
    group by 1) m using (n)
  having sum(all_documents) > 0;
end $$;

-- Trigger that has a store's `private.purchase_years` added up anew when one of its purchases is made, changed or deleted.
create function private.purchase_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into private.due_sums (account_id, year, what)
  select distinct account_id, extract(year from day)::integer, 'purchases'
  from (values (old.account_id, old.doc_date), (new.account_id, new.doc_date)) d (account_id, day) where account_id is not null
  on conflict do nothing;
  return null;
end $$;
create trigger rn_invoices_70_purchase_insert after insert on rn_invoices for each row
  when (private.is_purchase(new)) execute function private.purchase_moved();
create trigger rn_invoices_70_purchase_update after update on rn_invoices for each row
  when ((private.is_purchase(old) or private.is_purchase(new))
    and (private.is_purchase(old), old.account_id, old.doc_date, old.is_test)
      is distinct from (private.is_purchase(new), new.account_id, new.doc_date, new.is_test))
  execute function private.purchase_moved();
create trigger rn_invoices_70_purchase_delete after delete on rn_invoices for each row
  when (private.is_purchase(old)) execute function private.purchase_moved();

-- Trigger that has a store's `private.purchase_years` added up anew when the cost of one of its purchases changes.
create function private.purchase_priced() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into private.due_sums (account_id, year, what)
  select account_id, extract(year from doc_date)::integer, 'purchases' from rn_invoices i where id = new.invoice_id and private.is_purchase(i)
  on conflict do nothing;
  return null;
end $$;
create trigger rn_invoice_totals_30_purchase after update on rn_invoice_totals for each row
  when (old.net_amount is distinct from new.net_amount) execute function private.purchase_priced();

-- Trigger that has a store's `private.purchase_years` added up anew when its history of earlier years changes: the store's documents count from the
-- day after its last call there.
create function private.calls_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stores uuid[];
begin
  -- One transaction may change a dealer's calls while another one matches the dealer with a store. The second waits here, to see what the first has
  -- written.
  perform pg_advisory_xact_lock(hashtextextended('history ' || d, 0)) from (select distinct distributor_id as d from touched order by 1) t;
  stores := array(
    select account_id from touched
    union
    select m.account_id from rn_history_months m
    join (select distinct distributor_id, territory_code, dealer_name from touched) d using (distributor_id, dealer_name)
    where coalesce(m.territory_code, '') = coalesce(d.territory_code, ''));
  insert into private.due_sums (account_id, year, what)
  select distinct account_id, extract(year from doc_date)::integer, 'purchases' from rn_invoices where account_id = any (stores)
  on conflict do nothing;
  return null;
end $$;
do $$
declare
  of_calls text;
begin
  foreach of_calls in array '{rn_history_visits,rn_history_months}'::text[] loop
    execute format('create trigger %1$s_31_added after insert on %1$s referencing new table as touched execute function private.calls_moved()', of_calls);
    execute format('create trigger %1$s_31_was after update on %1$s referencing old table as touched execute function private.calls_moved()', of_calls);
    execute format('create trigger %1$s_31_is after update on %1$s referencing new table as touched execute function private.calls_moved()', of_calls);
    execute format('create trigger %1$s_31_gone after delete on %1$s referencing old table as touched execute function private.calls_moved()', of_calls);
  end loop;
end $$;

-- Answers what the stores in the caller's reach have bought on this system's documents since their last call in `rn_history_visits`: for each store
-- and year, how many documents each month has, and what they cost. `p_with_test`: whether test documents count, too.
create function rn_report_live_months(p_with_test boolean) returns json
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce(json_agg(json_build_array(territory_id, id, name, years, s.segment) order by name, id), '[]')
  from accounts a
  join (
    select account_id, json_agg(case when p_with_test then json_build_array(year, all_documents, all_cost)
                                     else json_build_array(year, documents, cost) end order by year) as years
    from private.purchase_years
    where account_id in (select * from private.my_accounts()) and 0 < any (case when p_with_test then all_documents else documents end)
    group by account_id) y on y.account_id = a.id
  left join private.segments() s on s.account_id = a.id
  where not exists (select from rn_account_settings s where s.account_id = a.id and s.internal_kind is not null) $$;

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

-- The dealers whose sales the caller may read, by the row rules of `rn_history_products`.
create function private.dealers_read() returns table (territory_code text, dealer_name text) language sql stable as $$
  select distinct coalesce(territory_code, ''), dealer_name from rn_history_products $$;

-- Nobody reads or writes the corrected prices of a dealer whose sales they can't read. Only reps, sales managers and admins write them.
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

-- Groups of dealers that people have put together for the reports. `members`: for each dealer, the territory's code, a "|", and the dealer's name.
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
