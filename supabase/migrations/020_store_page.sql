-- What a store sees of itself and sets for itself, and how its shelf lines were priced on any day.

create extension if not exists btree_gist with schema extensions;

-- How many repairs a store's customers have paid for themselves (customer-pay repair orders), by ranges of days that never overlap.
create table rn_shop_cpro (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  from_date date not null,
  to_date date not null,
  ro_count integer not null check (ro_count >= 0),
  check (to_date >= from_date),
  constraint rn_shop_cpro_no_overlap exclude using gist (account_id with =, daterange(from_date, to_date, '[]') with &&)
);

alter table rn_shop_cpro enable row level security;
create policy reads on rn_shop_cpro for select using (account_id in (select * from private.my_accounts()));
create policy own_store_adds on rn_shop_cpro for insert
  with check (private.check(account_id = (select private.my_home_store()) and distributor_id = (select private.my_distributor()),
                            'Only the store''s own login can change this.'));
create policy own_store_removes on rn_shop_cpro for delete using (account_id = (select private.my_home_store()));

-- Refuses figures that are negative or infinite. They are checked before they are written, because Postgres's own refusal would show the store the
-- whole row.
create function private.check_figures(variadic figures numeric[]) returns void language plpgsql as $$
begin
  perform private.check(not exists (select from unnest(figures) figure where figure < 0 or figure >= 'Infinity'),
    'A figure here is 0 or more.');
end $$;

-- Answers the store that a store login belongs to. Refuses every other login, and says why nothing was saved.
create function private.saving_store() returns uuid language plpgsql stable as $$
declare
  store uuid := private.my_home_store();
begin
  perform private.check(store is not null, 'This login is not tied to a store, so nothing can be saved.');
  return store;
end $$;

-- Saves how many customer-pay repair orders the store had in a range of days; null deletes the count. An earlier count that reaches beyond the range
-- keeps its share for the days outside. Answers how many earlier counts were deleted (`removed`), and those that were shortened, as they were
-- (`trimmed`).
create function rn_shop_cpro_set(p_from date, p_to date, p_count integer) returns jsonb language plpgsql as $$
declare
  store uuid := private.saving_store();
  was rn_shop_cpro;
  removed integer := 0;
  trimmed jsonb := '[]';
begin
  -- Two people of one store may save at once: the second waits here, and then sees what the first has written.
  perform pg_advisory_xact_lock(hashtextextended(store::text, 0));
  for was in
    select * from rn_shop_cpro where account_id = store and from_date <= p_to and to_date >= p_from order by from_date
  loop
    delete from rn_shop_cpro where id = was.id;
    if was.from_date >= p_from and was.to_date <= p_to then
      removed := removed + 1;
      continue;
    end if;
    trimmed := trimmed || jsonb_build_object('from_date', was.from_date, 'to_date', was.to_date, 'ro_count', was.ro_count);
    insert into rn_shop_cpro (distributor_id, account_id, from_date, to_date, ro_count)
    select was.distributor_id, store, first, last, round(was.ro_count::numeric * (last - first + 1) / (was.to_date - was.from_date + 1))
    from (values (was.from_date, p_from - 1), (p_to + 1, was.to_date)) piece (first, last)
    where first <= last;
  end loop;
  if p_count is not null then
    insert into rn_shop_cpro (distributor_id, account_id, from_date, to_date, ro_count)
    values (private.my_distributor(), store, p_from, p_to, p_count);
  end if;
  return jsonb_build_object('removed', removed, 'trimmed', trimmed);
end $$;

-- Settings that a store makes itself. They aren't in `rn_account_settings`, because any figure there marks the store as set up.
create table rn_shop_settings (
  account_id uuid primary key references accounts on delete cascade,
  distributor_id uuid not null references distributors,
  labor_cost numeric check (labor_cost >= 0),
  updated_by uuid,
  updated_at timestamptz not null default now()
);
alter table rn_shop_settings enable row level security;

create function rn_my_account_shop_set(p_labor_cost numeric) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store uuid := private.saving_store();
begin
  perform private.check_figures(p_labor_cost);
  insert into rn_shop_settings (account_id, distributor_id, labor_cost, updated_by)
  values (store, private.my_distributor(), p_labor_cost, auth.uid())
  on conflict (account_id) do update
  set labor_cost = excluded.labor_cost, updated_by = excluded.updated_by, updated_at = excluded.updated_at;
end $$;

-- How each line of a store's shelf was priced, from `effective_from` until the line's next row. The rows stay when a part is taken off the shelf, so
-- what it sold before keeps its price.
create table rn_line_prices (
  account_id uuid not null references accounts on delete cascade,
  part_no text not null,
  effective_from date not null,
  distributor_id uuid not null references distributors,
  written_on date not null,
  product_id uuid,
  size_gallons numeric,
  qts_per_service numeric,
  advisor_incentive numeric,
  tech_incentive numeric,
  alt_incentive numeric,
  container_incentive numeric,
  additional_parts numeric,
  retail_price numeric,
  markup numeric,
  labor_rate numeric,
  labor_time numeric,
  labor_price numeric,
  price_list_id uuid,
  account_labor_rate numeric,
  account_markup numeric,
  primary key (account_id, part_no, effective_from)
);
alter table rn_line_prices enable row level security;

-- Locks the prices of a store's shelf until the end of the transaction, so that people who change them take turns. The store's own row can't be the
-- lock: other functions share a lock on it, and two of them would wait for each other.
create function private.lock_prices(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('prices ' || store, 0)) $$;

-- Notes in `rn_line_prices` how these shelf lines are priced from today on, if that has changed. A line's first row also counts for all the time
-- before, and takes up whatever else is changed on the day that it was made. Call `private.lock_prices` first: a store's shelf and its settings can
-- be saved at the same moment, and the second save has to see what the first has written.
create function private.keep_line_prices(lines uuid[]) returns void language plpgsql as $$
declare
  line record;
  latest rn_line_prices;
  priced rn_line_prices;
begin
  for line in
    select l.*, a.price_list_id, a.labor_rate as account_labor_rate, a.markup as account_markup, d.today
    from rn_account_products l
    join (select id, private.today(id) as today from distributors offset 0) d on d.id = l.distributor_id
    left join rn_account_settings a on a.account_id = l.account_id
    where l.id = any (lines)
  loop
    select * into latest from rn_line_prices p where p.account_id = line.account_id and p.part_no = line.part_no order by effective_from desc limit 1;
    priced := jsonb_populate_record(latest, to_jsonb(line));
    continue when priced is not distinct from latest;
    priced.effective_from := case when latest.written_on is null or latest.effective_from = '1900-01-01' and latest.written_on = line.today
                                  then '1900-01-01' else line.today end;
    priced.written_on := line.today;
    delete from rn_line_prices where account_id = priced.account_id and part_no = priced.part_no and effective_from = priced.effective_from;
    insert into rn_line_prices select priced.*;
  end loop;
end $$;

-- Trigger for shelf lines: notes in `rn_line_prices` how each line is priced from today on. If a line gets another part number, its earlier prices
-- get that number, too.
create function private.shelf_priced() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.lock_prices(account_id) from (select distinct account_id from written order by 1) w;
  if tg_op = 'UPDATE' then
    -- The update runs only if a part was renamed. Postgres keeps the plan that it made for a few lines: with that plan, the update would compare each
    -- line of a whole shelf with every other.
    if exists (select id, part_no from written except select id, part_no from was) then
      update rn_line_prices p set part_no = n.part_no
      from was w join written n on n.id = w.id and n.part_no <> w.part_no
      where p.account_id = n.account_id and p.part_no = w.part_no
        and not exists (select from rn_line_prices t
                        where t.account_id = n.account_id and t.part_no = n.part_no and t.effective_from = p.effective_from);
    end if;
  end if;
  perform private.keep_line_prices(array(select id from written));
  return null;
end $$;
create trigger rn_account_products_30_priced after insert on rn_account_products
  referencing new table as written for each statement execute function private.shelf_priced();
create trigger rn_account_products_31_priced after update on rn_account_products
  referencing old table as was new table as written for each statement execute function private.shelf_priced();

-- Trigger for a store's labor rate, markup and price list: notes in `rn_line_prices` how the lines of its shelf are priced from today on.
create function private.store_priced() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.lock_prices(new.account_id);
  perform private.keep_line_prices(array(select id from rn_account_products where account_id = new.account_id));
  return null;
end $$;
create trigger rn_account_settings_30_priced after insert or update of labor_rate, markup, price_list_id on rn_account_settings
  for each row execute function private.store_priced();

-- Answers the shelf of one store with its prices, to all who may read the store. Reps and sales managers whose territories don't have the store's
-- price list get no costs, nor any figure that would tell them.
create function rn_my_account_lines(p_account uuid) returns json
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce(json_agg(line order by l.sort, l.id), '[]')
  from accounts s
  join rn_account_products l on l.account_id = s.id
  left join rn_account_settings a on a.account_id = s.id
  left join rn_distributor_settings d on d.distributor_id = s.distributor_id
  left join rn_shop_settings o on o.account_id = s.id
  left join rn_products p on p.id = l.product_id
  cross join lateral (
    select not ((select private.is_store() or private.my_price_lists() is null) or a.price_list_id = any ((select private.my_price_lists())::uuid[]))
      as cost) hidden
  left join lateral (select i.price from rn_price_list_items i
                     where i.price_list_id = a.price_list_id and i.product_id = l.product_id
                       and i.effective_from <= (select private.today(private.my_distributor()))
                     order by i.effective_from desc limit 1) c on not hidden.cost
  cross join lateral rn_line_figures(c.price, l.size_gallons, l.qts_per_service, l.advisor_incentive, l.tech_incentive, l.alt_incentive,
    l.container_incentive, l.additional_parts, l.retail_price, coalesce(l.markup, a.markup, d.default_markup, 0.67), l.labor_time,
    coalesce(l.labor_rate, a.labor_rate), l.labor_price, hidden.cost) f
  cross join lateral (
    select l.account_id, l.part_no, p.description, l.service_label, l.in_revenue, l.advisor_incentive, l.tech_incentive, l.alt_incentive,
           l.retail_price, l.additional_parts, l.labor_time, l.labor_price, l.labor_rate as labor_rate_line, l.shop_edits,
           c.price as container_cost, f.cost_with_incentives, f.incentive_per_service, f.incentive_per_container, f.container_cost_with_incentives,
           f.retail_parts, f.markup_in_force, f.labor_rate_in_force, f.labor_charge, f.total_service, o.labor_cost as shop_labor_cost) line
  where s.id = p_account and s.id in (select * from private.my_accounts()) $$;

-- Changes figures that a store sets itself on one line of its shelf. If a figure is null, the store's general setting or the calculated value counts
-- again.
--   p_effective_from  the first day that the change applies to; null for today
--   p_seen            the figures that were typed, each with the values that the person may have seen there before; all others stay as they are
-- If somebody else has changed a typed figure meanwhile, nothing is written, and `others` has the present values.
create function rn_my_account_line_set(p_part_no text, p_additional_parts numeric, p_labor_rate numeric, p_labor_time numeric,
  p_labor_price numeric, p_retail_price numeric, p_effective_from date, p_seen jsonb default null) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store uuid := private.saving_store();
  today date := private.today(private.my_distributor());
  day date := greatest(least(p_effective_from, today), '1900-01-01');
  who text := (select coalesce(name, email) from profiles where id = auth.uid());
  line rn_account_products;
  edits jsonb;
  moved jsonb;
  others jsonb;
  field text;
  reps_figure jsonb;
begin
  perform private.check_figures(p_additional_parts, p_labor_rate, p_labor_time, p_labor_price, p_retail_price);
  select * into line from rn_account_products where account_id = store and part_no = p_part_no for update;
  perform private.check(found, 'That part is not on your shelf.');

  edits := coalesce(line.shop_edits, '{}');
  select coalesce(jsonb_object_agg(key, value), '{}') into moved
  from jsonb_each(jsonb_build_object('additional_parts', p_additional_parts, 'labor_rate', p_labor_rate, 'labor_time', p_labor_time,
                                     'labor_price', p_labor_price, 'retail_price', p_retail_price))
  where value <> to_jsonb(line) -> key and (p_seen is null or p_seen ? key);
  select jsonb_object_agg(key, to_jsonb(line) -> key) into others from jsonb_object_keys(moved) key where not p_seen -> key @> (to_jsonb(line) -> key);
  if others is not null then return jsonb_build_object('others', others); end if;

  if moved <> '{}' then
    -- `shop_edits` marks each figure that the store has changed. The mark keeps the rep's figure (`from`), however often the store changes it, and
    -- goes when that figure is back.
    for field in select jsonb_object_keys(moved) loop
      reps_figure := coalesce(edits -> field -> 'from', to_jsonb(line) -> field);
      edits := case when moved -> field = reps_figure then edits - field
        else edits || jsonb_build_object(field, jsonb_build_object('name', who, 'at', now(), 'from', reps_figure)) end;
    end loop;
    -- Days before today are priced here. From today on, a trigger notes the new prices (`private.shelf_priced`).
    if day < today then
      perform private.lock_prices(store);
      insert into rn_line_prices
      select r.* from rn_line_prices p, jsonb_populate_record(p, jsonb_build_object('effective_from', day, 'written_on', today)) r
      where p.account_id = store and p.part_no = p_part_no and p.effective_from <= day
      order by p.effective_from desc limit 1
      on conflict do nothing;
      update rn_line_prices p set (additional_parts, labor_rate, labor_time, labor_price, retail_price) =
        (select r.additional_parts, r.labor_rate, r.labor_time, r.labor_price, r.retail_price from jsonb_populate_record(p, moved) r)
      where p.account_id = store and p.part_no = p_part_no and p.effective_from >= day;
    end if;
    update rn_account_products l set (additional_parts, labor_rate, labor_time, labor_price, retail_price, shop_edits) =
      (select r.additional_parts, r.labor_rate, r.labor_time, r.labor_price, r.retail_price, nullif(edits, '{}')
       from jsonb_populate_record(l, moved) r)
    where l.id = line.id;
  end if;
  return jsonb_build_object('changed', array(select jsonb_object_keys(moved)), 'edits', nullif(edits, '{}'), 'effective_from', day);
end $$;

-- The lines of all calls on these stores, or only of those in one year (`in_year`): how much of each part was counted, and how much was put on the
-- shelf. `part` is the name that all spellings of a part share. `n` numbers the counts of a part: a count has the same `n` as all that was put on the
-- shelf from then until the next count. What came before the first count has 0.
create function private.shelf_lines(accounts uuid[], in_year integer default null)
returns table (account_id uuid, part text, part_no text, visit_id uuid, visit_date date, week_ending date, id uuid, counted numeric, put numeric, n bigint)
language sql stable as $$
  with line as not materialized (
    select v.account_id, l.part_no, l.visit_id, v.visit_date, v.week_ending, l.id, l.counted, coalesce(l.delivered, l.ordered, 0) as put
    from unnest(accounts) a
    join rn_visits v on v.account_id = a
    -- `offset 0` has Postgres look up the lines of each call. Otherwise it would read the lines of all stores.
    cross join lateral (select * from rn_visit_lines where visit_id = v.id offset 0) l
    where (in_year is null or v.visit_date between make_date(in_year, 1, 1) and make_date(in_year, 12, 31))
  ), spelling as materialized (
    select w.part_no, private.part_name(c.part_no, w.part_no) as part
    from (select distinct part_no from line) w
    -- All these stores are one distributor's.
    left join private.product_of(w.part_no, (select a.distributor_id from accounts a where a.id = accounts[1])) c on true
  )
  select account_id, part, part_no, visit_id, visit_date, week_ending, id, counted, put,
         count(counted) over (partition by account_id, part order by visit_date, week_ending, id)
  from line join spelling using (part_no) $$;

-- What left the shelves of these stores: a row for each part and each time between two counts (`prev_date`, `visit_date`). `moved` was put on the
-- shelf in that time, and `moved_now` by the call of the second count. After the last count, `visit_date` is null, and what was put on the shelf
-- since then counts as sold.
create function private.count_spans(accounts uuid[])
returns table (account_id uuid, part text, written text, visit_id uuid, visit_date date, prev_date date, prev_counted numeric, counted numeric,
               moved numeric, moved_now numeric, sold numeric)
language sql stable as $$
  with span as (
    select account_id, part, n, sum(put) as moved, (array_agg(part_no order by visit_date desc, week_ending desc, id desc))[1] as written,
           (array_agg(visit_id) filter (where counted is not null))[1] as visit_id, max(visit_date) filter (where counted is not null) as day,
           max(counted) as counted, max(put) filter (where counted is not null) as own
    from private.shelf_lines(accounts) where n > 0 group by account_id, part, n
  )
  select s.account_id, s.part, coalesce(e.written, s.written), e.visit_id, e.day, s.day, s.counted, e.counted, s.moved, coalesce(e.own, 0),
         case when e.n is null then s.moved else s.counted + s.moved - e.counted end
  from span s
  left join span e on e.account_id = s.account_id and e.part = s.part and e.n = s.n + 1 $$;

-- Answers what one store sold between two counts of each part (see `private.count_spans`), at the prices of the day before the second count. As in
-- `rn_my_account_lines`, reps and sales managers whose territories don't have the price list get no costs.
create function rn_my_account_spans(p_account uuid) returns json
language sql stable security definer set search_path = public, pg_temp as $$
  with store as (
    select a.id, a.distributor_id, private.today(a.distributor_id) as today, d.default_markup
    from accounts a left join rn_distributor_settings d on d.distributor_id = a.distributor_id
    where a.id = p_account and a.id in (select * from private.my_accounts())
  ), priced as (
    -- For each part, the spelling under which `rn_line_prices` has its prices: the one on the shelf or, if there is none, the latest.
    select distinct on (part) private.part_name(c.part_no, p.part_no) as part, p.part_no, l.id is not null as on_shelf
    from store s
    join rn_line_prices p on p.account_id = s.id
    left join rn_account_products l on l.account_id = s.id and l.part_no = p.part_no
    left join private.product_of(p.part_no, s.distributor_id) c on true
    order by part, l.active desc nulls last, p.effective_from desc, p.part_no
  )
  select coalesce(json_agg(line order by v.visit_date, v.part), '[]')
  from store s
  cross join private.count_spans(array(select id from store)) v
  cross join lateral (select coalesce(v.visit_date, s.today) - 1 as day) e
  left join priced k on k.part = v.part
  left join lateral (select * from rn_line_prices p where p.account_id = s.id and p.part_no = k.part_no and p.effective_from <= e.day
                     order by p.effective_from desc limit 1) p on true
  cross join lateral (
    select not ((select private.is_store() or private.my_price_lists() is null) or p.price_list_id = any ((select private.my_price_lists())::uuid[]))
      as cost) hidden
  -- The price that was in force on that day or, if the price list began later, its first one. Rows without a price don't count: an import that reads
  -- no prices makes such rows.
  left join lateral (select i.price from rn_price_list_items i
                     where i.price_list_id = p.price_list_id and i.product_id = p.product_id and i.price is not null
                     order by i.effective_from > e.day, abs(i.effective_from - e.day) limit 1) c on not hidden.cost
  cross join lateral rn_line_figures(c.price, p.size_gallons, p.qts_per_service, p.advisor_incentive, p.tech_incentive, p.alt_incentive,
    p.container_incentive, p.additional_parts, p.retail_price, coalesce(p.markup, p.account_markup, s.default_markup, 0.67), p.labor_time,
    coalesce(p.labor_rate, p.account_labor_rate), p.labor_price, hidden.cost) f
  left join rn_products product on product.distributor_id = s.distributor_id and product.part_no = v.part
  cross join lateral (
    select v.visit_id, v.visit_date, case when k.on_shelf then k.part_no else v.written end as part_no, product.description,
           v.prev_date, v.prev_counted, case when v.visit_id is null then 'stocked' else 'counted' end as basis,
           v.counted, v.moved, v.moved_now, v.sold, p.effective_from as price_from, f.services_per_container, f.retail_parts,
           f.cost_with_incentives, p.additional_parts, f.labor_charge, p.labor_time, f.total_service, f.incentive_per_service,
           hidden.cost as is_withheld) line $$;
