-- Answers how many units of each part left the shelves in a calendar year, and how many were put on them, added up by territory. Without
-- `p_accounts`, it is for all stores that the caller may read, except throw-away accounts. `shelves`: how many shelves these sums come
-- from; `unpriced`: how many of them sold the part without a price. The answer is one JSON value, because the service cuts long lists of rows short.
-- If a store has several spellings of a part, `rn_shelf_years` has separate sums for them, although units may be counted under one spelling and put
-- on the shelf under another. For such parts, the lines of the calls are read.
-- `force_custom_plan`: a plan that Postgres keeps for any list of stores would look up a distributor's stores one by one.
create or replace function rn_sold_vs_restocked_json(p_year integer, p_accounts uuid[]) returns json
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
