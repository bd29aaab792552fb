-- As before, but a call that the database has opened for arrived goods doesn't count until somebody begins it.
create or replace function private.shelf_lines(accounts uuid[], in_year integer default null)
returns table (account_id uuid, part text, part_no text, visit_id uuid, visit_date date, week_ending date, id uuid, counted numeric, put numeric, n bigint)
language sql stable as $$
  with line as not materialized (
    select v.account_id, l.part_no, l.visit_id, v.visit_date, v.week_ending, l.id, l.counted, coalesce(l.delivered, l.ordered, 0) as put
    from unnest(accounts) a
    join rn_visits v on v.account_id = a
    -- `offset 0` has Postgres look up the lines of each call. Otherwise it would read the lines of all stores.
    cross join lateral (select * from rn_visit_lines where visit_id = v.id offset 0) l
    where (in_year is null or v.visit_date between make_date(in_year, 1, 1) and make_date(in_year, 12, 31))
      and (v.visited_by is not null or v.source <> 'app')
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
-- since then counts as sold. But goods that came back since then are no negative sales: the next count tells what had sold.
create or replace function private.count_spans(accounts uuid[])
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
         case when e.n is null then greatest(0, s.moved) else s.counted + s.moved - e.counted end
  from span s
  left join span e on e.account_id = s.account_id and e.part = s.part and e.n = s.n + 1 $$;

-- As before, but a call that the database has opened for arrived goods doesn't count until somebody begins it.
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

-- A store's `rn_shelf_years` are also added up anew when somebody begins a call that the database has opened for arrived goods.
create or replace trigger rn_visits_30_shelf_update after update of account_id, visit_date, week_ending, visited_by on rn_visits for each row
  when ((old.account_id, old.visit_date, old.week_ending, old.visited_by is null)
    is distinct from (new.account_id, new.visit_date, new.week_ending, new.visited_by is null))
  execute function private.call_moved();

-- Takes such calls out of the sums that the database has kept so far.
select private.keep_shelf(account_id, extract(year from visit_date)::integer) from rn_visits where visited_by is null and source = 'app';
