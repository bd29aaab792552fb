-- The sales tracker: a territory's goals for each year, weekly sales that were typed or came from a workbook, and what sold off the shelves.

create table rn_sales_plans (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  fiscal_year integer not null,
  first_week_ending date not null,
  weeks integer not null default 52 check (weeks between 4 and 53),
  quota numeric(14, 2),
  bonus_quota numeric(14, 2),
  oem_quota numeric(14, 2),
  q_weights numeric[] default '{0.22,0.26,0.26,0.26}' check (private.are_quarters(q_weights, 0.001)),
  q_bonus_rate numeric default 0.02 check (q_bonus_rate between 0 and 0.5),
  annual_bonus_rate numeric default 0.005 check (annual_bonus_rate between 0 and 0.5),
  additional_bonus_rate numeric default 0.015 check (additional_bonus_rate between 0 and 0.5),
  oem_q_bonus_rate numeric default 0.005 check (oem_q_bonus_rate between 0 and 0.5),
  oem_year_reward text,
  unique (territory_id, fiscal_year)
);
create index on rn_sales_plans (distributor_id);

alter table rn_sales_plans enable row level security;
-- Whoever can read a territory's goals may also try to change them: `with check` then says why that is refused. Otherwise, nothing would change, and
-- nobody would be told.
create policy workers on rn_sales_plans
  using (distributor_id = (select private.my_distributor())
    and ((select private.manages()) or territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(
      distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
      'This territory''s figures are not yours to change.')
    and private.check((select private.may('set_quotas')), 'Your login may not set quotas.'));
create policy removes on rn_sales_plans as restrictive for delete using (
  territory_id = any ((select private.worked_territories())::uuid[]) and (select private.may('set_quotas')));

create trigger rn_sales_plans_10_territory before update on rn_sales_plans
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s figures are not yours to change.');

-- Trigger that lets only a distributor admin decide which bonuses a fiscal year pays. If somebody else sets up the year, it gets the distributor's
-- usual rates. If somebody else changes it, the rates stay.
create function private.plan_terms() returns trigger language plpgsql as $$
declare
  usual rn_distributor_settings;
begin
  if not private.from_page() or private.my_role() = 'distributor_admin' then return new; end if;
  if tg_op = 'UPDATE' then
    new.q_weights := old.q_weights;
    new.q_bonus_rate := old.q_bonus_rate;
    new.annual_bonus_rate := old.annual_bonus_rate;
    new.additional_bonus_rate := old.additional_bonus_rate;
    new.oem_q_bonus_rate := old.oem_q_bonus_rate;
    new.oem_year_reward := old.oem_year_reward;
  else
    select * into usual from rn_distributor_settings where distributor_id = new.distributor_id;
    new.q_bonus_rate := coalesce(usual.quota_q_bonus_rate, 0.02);
    new.annual_bonus_rate := coalesce(usual.quota_annual_rate, 0.005);
    new.additional_bonus_rate := coalesce(usual.quota_additional_rate, 0.015);
    new.oem_q_bonus_rate := coalesce(usual.quota_oem_q_rate, 0.005);
    new.oem_year_reward := usual.quota_oem_reward;
  end if;
  return new;
end $$;
create trigger rn_plan_terms_guard before insert or update on rn_sales_plans for each row execute function private.plan_terms();

-- Trigger that has each fiscal year of a territory begin with the week after the last week of the year before. So each week's sales pay a bonus in
-- one year only. A difference of three days is let through, because weeks may have ended on another day when one of the years was set up. The trigger
-- runs at the end of the transaction: if a year gets longer, the next one is moved in the same save.
create function private.keep_years_apart() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  one record;
begin
  for one in
    select fiscal_year, first_week_ending + 7 * (weeks - 1) as ends, next_year, begins
    from (select *, lead(fiscal_year) over years as next_year, lead(first_week_ending) over years as begins
          from rn_sales_plans where territory_id = new.territory_id window years as (order by fiscal_year)) plan
    where next_year is not null and new.fiscal_year in (fiscal_year, next_year)
  loop
    perform private.check(one.begins >= one.ends + 4 and (one.begins <= one.ends + 10 or one.next_year > one.fiscal_year + 1),
      format('Fiscal %s ends with the week ending %s, and fiscal %s begins with the one ending %s. Each week belongs to one year.',
        one.fiscal_year, to_char(one.ends, 'MM/DD/YYYY'), one.next_year, to_char(one.begins, 'MM/DD/YYYY')));
  end loop;
  return null;
end $$;
create constraint trigger rn_sales_plans_50_apart after insert or update on rn_sales_plans deferrable initially deferred
  for each row when (private.from_page()) execute function private.keep_years_apart();

create table rn_sales_weeks (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  territory_id uuid not null references territories on delete cascade,
  week_ending date not null,
  sales numeric(12, 2),
  oem_sales numeric(12, 2),
  source text not null check (source in ('typed', 'import')),
  -- Whether the week came from a workbook, even if somebody has typed other figures since. Weeks before it that are blank in the workbook are
  -- included in its figures.
  from_workbook boolean not null default false,
  unique (territory_id, week_ending)
);
create index on rn_sales_weeks (distributor_id, week_ending);

alter table rn_sales_weeks enable row level security;
create policy workers on rn_sales_weeks
  using (distributor_id = (select private.my_distributor())
    and ((select private.manages()) or territory_id = any ((select private.worked_territories())::uuid[])))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and territory_id = any ((select private.worked_territories())::uuid[]),
    'This territory''s figures are not yours to change.'));
create policy removes on rn_sales_weeks as restrictive for delete using (territory_id = any ((select private.worked_territories())::uuid[]));
create trigger rn_sales_weeks_10_territory before update on rn_sales_weeks
  for each row when (private.from_page()) execute function private.keep_territory('This territory''s figures are not yours to change.');

-- Trigger that keeps a week's typed figures when a workbook has others for that week: it answers null, so the row isn't updated.
create function private.keep_typed_week() returns trigger language plpgsql as $$ begin return null; end $$;
create trigger rn_sales_weeks_20_typed before update on rn_sales_weeks
  for each row when (old.source = 'typed' and new.source = 'import') execute function private.keep_typed_week();

create function private.keep_workbook() returns trigger language plpgsql as $$
begin
  new.from_workbook := new.source = 'import' or tg_op = 'UPDATE' and old.from_workbook;
  return new;
end $$;
create trigger rn_sales_weeks_21_workbook before insert or update on rn_sales_weeks for each row execute function private.keep_workbook();

-- Trigger that deletes a week without any figure. If it stayed as a typed week, it would keep out the figures of a workbook.
create function private.drop_blank_week() returns trigger language plpgsql as $$
begin
  delete from rn_sales_weeks where id = new.id;
  return null;
end $$;
create trigger rn_sales_weeks_30_blank after insert or update on rn_sales_weeks
  for each row when (new.sales is null and new.oem_sales is null) execute function private.drop_blank_week();

-- Answers what was billed to a territory's stores, and how often they were called on, by week. Without `p_territory`, it is for all territories that
-- the caller may read. `waiting`: how many documents are still to be signed or handed over.
-- Throw-away accounts are apart (`is_internal`), because what they are billed is no revenue. `old_billed` and `old_net` are the part of `billed` and
-- `net` that the old runsheets have, too, up to the store's last call there. OEM slips state no amounts: `slips` lists each of them, and the page
-- prices them.
create function rn_tracker_weeks(p_from date, p_to date, p_territory uuid default null) returns json
language plpgsql stable set plan_cache_mode = force_custom_plan as $$
declare
  stores uuid[] := case when p_territory is not null then array(select id from accounts where territory_id = p_territory) end;
begin
  return (
    with document as materialized (
      select id, account_id, kind, status, doc_date, week_ending, signed_at, signed_on_paper, delivered_at, voided_at
      from rn_invoices
      where week_ending between p_from and p_to and status <> 'void' and voided_at is null and (stores is null or account_id = any (stores))
    ), old as (
      select account_id, max(visit_date) as last from rn_history_visits where visit_date between p_from and p_to group by account_id
    ), row as (
      select d.account_id, d.week_ending, case when is_done and kind <> 'oem' then t.amount end as billed,
             case when is_done and kind <> 'oem' then t.net_amount end as net, case when is_done then t.incentive_amount end as incentive,
             last >= d.week_ending as is_old, case when is_done then 0 else 1 end as waiting, 0 as calls
      from document d
      join (select * from rn_invoice_totals where week_ending between p_from and p_to) t on t.invoice_id = d.id
      left join old on old.account_id = d.account_id
      cross join lateral (select (signed_at is not null or signed_on_paper) and delivered_at is not null as is_done) s
      union all
      select account_id, week_ending, null, null, null, null, 0, 1 from rn_visits
      where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
    ), week as (
      select a.territory_id, s.internal_kind is not null as is_internal, week_ending, sum(billed) as billed, sum(net) as net,
             sum(billed) filter (where is_old) as old_billed, sum(net) filter (where is_old) as old_net, sum(incentive) as incentive,
             sum(waiting) as waiting, sum(calls) as calls
      from row r join accounts a on a.id = r.account_id left join rn_account_settings s on s.account_id = a.id
      group by 1, 2, 3
    )
    select json_build_object('weeks', (select coalesce(json_agg(week), '[]') from week),
                             'slips', (select coalesce(json_agg(document), '[]') from document where kind = 'oem')));
end $$;

-- How many units of each part sold at a store in a calendar year (`sold`), and how many were put on its shelf (`restocked`), for each spelling of the
-- part. Both are known only from the year's first count to its last one, and are null if there were fewer than two counts. The sums are kept, because
-- a distributor's year is half a million lines.
create table rn_shelf_years (
  account_id uuid not null,
  year integer not null,
  part_no text not null,
  distributor_id uuid not null references distributors,
  sold numeric,
  restocked numeric,
  primary key (account_id, year, part_no)
);
create index on rn_shelf_years (distributor_id, year);

alter table rn_shelf_years enable row level security;
create policy reads on rn_shelf_years for select using (distributor_id = (select private.my_distributor())
  and ((select private.reach()) = 'every store' or account_id in (select * from private.worked_accounts())));

-- Adds up a store's `rn_shelf_years` anew for one year. What sold of a part is its first count, plus what was put on the shelf until its last count,
-- less that last count.
create function private.keep_shelf(store uuid, in_year integer) returns void language plpgsql as $$
begin
  with line as (
    select v.distributor_id, l.part_no, l.counted, coalesce(l.delivered, l.ordered, 0) as put,
           count(l.counted) over (partition by l.part_no order by v.visit_date, v.week_ending, l.id) as n,
           count(l.counted) over (partition by l.part_no) as counts
    from rn_visits v join rn_visit_lines l on l.visit_id = v.id
    where v.account_id = store and v.visit_date between make_date(in_year, 1, 1) and make_date(in_year, 12, 31)
  ), part as (
    select part_no, distributor_id, max(counted) filter (where n = 1) as first, max(counted) filter (where n = counts) as last,
           sum(put) filter (where n between 1 and counts - 1) as restocked
    from line group by part_no, distributor_id
  ), gone as (
    delete from rn_shelf_years where account_id = store and year = in_year and part_no not in (select part_no from part)
  )
  insert into rn_shelf_years as kept (account_id, year, part_no, distributor_id, sold, restocked)
  select store, in_year, part_no, distributor_id, first + restocked - last, restocked from part
  on conflict (account_id, year, part_no) do update set sold = excluded.sold, restocked = excluded.restocked
  where (kept.sold, kept.restocked) is distinct from (excluded.sold, excluded.restocked);
end $$;

-- Trigger that has a store's `rn_shelf_years` added up anew when the lines of its calls change.
create function private.lines_counted() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  calls uuid[];
begin
  if tg_op = 'UPDATE' then
    calls := array(
      select unnest(array[w.visit_id, l.visit_id]) from was w join written l using (id)
      where (w.visit_id, w.part_no, w.counted, w.ordered, w.delivered) is distinct from (l.visit_id, l.part_no, l.counted, l.ordered, l.delivered));
  else
    calls := array(select distinct visit_id from written);
  end if;
  insert into private.due_sums (account_id, year, what)
  select distinct account_id, extract(year from visit_date)::integer, 'shelf' from rn_visits where id = any (calls)
  on conflict do nothing;
  return null;
end $$;
create trigger rn_visit_lines_30_shelf_insert after insert on rn_visit_lines referencing new table as written
  for each statement execute function private.lines_counted();
create trigger rn_visit_lines_30_shelf_update after update on rn_visit_lines referencing old table as was new table as written
  for each statement execute function private.lines_counted();
create trigger rn_visit_lines_30_shelf_delete after delete on rn_visit_lines referencing old table as written
  for each statement execute function private.lines_counted();

-- Trigger that has a store's `rn_shelf_years` added up anew when one of its calls is deleted, or gets another day, week or store. The sums depend on
-- the order of the calls.
create function private.call_moved() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into private.due_sums (account_id, year, what)
  select distinct account_id, extract(year from day)::integer, 'shelf'
  from (values (old.account_id, old.visit_date), (new.account_id, new.visit_date)) c (account_id, day) where account_id is not null
  on conflict do nothing;
  return null;
end $$;
create trigger rn_visits_30_shelf_update after update of account_id, visit_date, week_ending on rn_visits for each row
  when ((old.account_id, old.visit_date, old.week_ending) is distinct from (new.account_id, new.visit_date, new.week_ending))
  execute function private.call_moved();
create trigger rn_visits_30_shelf_delete after delete on rn_visits for each row execute function private.call_moved();

-- For each spelling of a part that is on the shelves of these stores, or was in that year: the name that all spellings of the part share (`part`).
create function private.shelf_names(stores uuid[], in_year integer) returns table (part_no text, part text) language sql stable as $$
  select w.part_no, private.part_name(c.part_no, w.part_no)
  from (select part_no from rn_shelf_years where account_id = any (stores) and year = in_year
        union select part_no from rn_account_products where account_id = any (stores)) w
  left join private.product_of(w.part_no) c on true $$;

-- The names of the parts on one store's shelf, by their spellings, as `private.shelf_names` has them. A page needs them to add up the lines of a
-- part.
create function rn_shelf_names(p_account uuid, p_year integer) returns json language sql stable as $$
  select coalesce(json_object_agg(part_no, part), '{}') from private.shelf_names(array[p_account], p_year) $$;

-- Answers how many units of each part left the shelves in a calendar year, and how many were put on them, added up by territory. Without
-- `p_accounts`, it is for all stores that the caller may read, except throw-away accounts. `shelves`: how many shelves these sums come
-- from; `unpriced`: how many of them sold the part without a price. The answer is one JSON value, because the service cuts long lists of rows short.
-- If a store has several spellings of a part, `rn_shelf_years` has separate sums for them, although units may be counted under one spelling and put
-- on the shelf under another. For such parts, the lines of the calls are read.
-- `force_custom_plan`: a plan that Postgres keeps for any list of stores would look up a distributor's stores one by one.
create function rn_sold_vs_restocked_json(p_year integer, p_accounts uuid[]) returns json
language plpgsql stable set plan_cache_mode = force_custom_plan as $$
declare
  stores uuid[] := coalesce(p_accounts, array (
    select id from accounts where id not in (select account_id from rn_account_settings where internal_kind is not null)));
begin
  return (
    with name as materialized (
      select * from private.shelf_names(stores, p_year)
    ), kept as materialized (
      select account_id, part, max(sold) as sold, max(restocked) as restocked, count(*) as spellings
      from rn_shelf_years join name using (part_no) where account_id = any (stores) and year = p_year
      group by account_id, part
    ), line as (
      select *, count(counted) over (partition by account_id, part) as counts
      from private.shelf_lines(array(select distinct account_id from kept where spellings > 1), p_year)
    ), moved as (
      select account_id, part, sold, restocked from kept where spellings = 1 and sold is not null
      union all
      select account_id, part, first + restocked - last, restocked from (
        select account_id, part, max(counted) filter (where n = 1) as first, max(counted) filter (where n = counts) as last,
               sum(put) filter (where n < counts) as restocked
        from line join kept using (account_id, part) where spellings > 1 and n > 0 and counts > 1
        group by account_id, part) s
    ), priced as (
      select account_id, part, max(total_service) as price, max(revenue_per_container) as worth from rn_account_pricing join name using (part_no)
      where account_id = any (stores) group by account_id, part
    )
    select coalesce(json_agg(s), '[]')
    from (
      select territory_id, part, sum(sold) as sold, sum(restocked) as restocked, sum(sold * worth) as revenue, count(*) as shelves,
             count(*) filter (where sold > 0 and coalesce(price, 0) = 0) as unpriced
      from moved join accounts on id = account_id left join priced using (account_id, part)
      where sold <> 0 or restocked <> 0
      group by territory_id, part) s);
end $$;
