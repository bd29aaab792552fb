-- For each year, the last month up to which purchases can be compared with the year before; 0 if none can. That is the last month in which enough
-- dealers bought something: at least half as many as in the busiest one of the twelve months up to the year's last purchases. These may begin in the
-- year before, because January would otherwise only be measured by itself.
-- Later months don't count, because the imported history may end in the midst of a month. Nor does the month that is still running.
-- All dealers of the distributor count, whoever asks. So a store that looks at its own purchases gets the same answer as its rep.
create or replace function rn_report_full_months() returns json
language sql stable security definer set search_path = public, pg_temp as $$
  with bought as (
    select year * 12 + month as at, count(*) as dealers
    -- In the month in which its imported history ends, a store may have documents of this system, too. Then only the documents count, so that the
    -- store is counted once.
    from rn_history_months h left join private.purchase_years p using (account_id, year)
    where distributor_id = private.my_distributor() and h.cost > 0 and coalesce(p.cost[month], 0) <= 0
    group by 1
    union all
    -- The stores' documents are counted in arrays of twelve months: a row for each month of each store would take twice as long.
    select year * 12 + month, m.dealers
    from (
      select year, array[
        count(*) filter (where cost[1] > 0), count(*) filter (where cost[2] > 0), count(*) filter (where cost[3] > 0),
        count(*) filter (where cost[4] > 0), count(*) filter (where cost[5] > 0), count(*) filter (where cost[6] > 0),
        count(*) filter (where cost[7] > 0), count(*) filter (where cost[8] > 0), count(*) filter (where cost[9] > 0),
        count(*) filter (where cost[10] > 0), count(*) filter (where cost[11] > 0), count(*) filter (where cost[12] > 0)] as dealers
      from private.purchase_years
      where account_id in (select id from accounts where distributor_id = private.my_distributor())
        and account_id not in (select account_id from rn_account_settings where internal_kind is not null)
      group by year) y, unnest(y.dealers) with ordinality m (dealers, month)
    where m.dealers > 0),
  months as (
    select at, (at - 1) / 12 as year, case when at < extract(year from today) * 12 + extract(month from today) then sum(dealers) end as dealers
    from bought, private.today(private.my_distributor()) today group by at, today),
  years as (select year, max(at) as last from months group by year)
  select coalesce(json_object_agg(year, (
    select coalesce(max(at) - y.year * 12, 0) from months m
    where m.year = y.year and dealers * 2 >= (select max(dealers) from months where at between y.last - 11 and y.last))), '{}')
  from years y $$;
