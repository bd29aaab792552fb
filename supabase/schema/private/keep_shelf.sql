-- Adds up a store's `rn_shelf_years` anew for one year. What sold of a part is its first count, plus what was put on the shelf until its last count,
-- less that last count.
-- But a call that the database has opened for arrived goods doesn't count until somebody begins it.
create or replace function private.keep_shelf(store uuid, in_year integer) returns void language plpgsql as $$
begin
  with line as (
    select v.distributor_id, l.part_no, l.counted, coalesce(l.delivered, l.ordered, 0) as put,
           count(l.counted) over (partition by l.part_no order by v.visit_date, v.week_ending, l.id) as n,
           count(l.counted) over (partition by l.part_no) as counts
    from rn_visits v join rn_visit_lines l on l.visit_id = v.id
    where v.account_id = store and v.visit_date between make_date(in_year, 1, 1) and make_date(in_year, 12, 31)
      and (v.visited_by is not null or v.source <> 'app')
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
