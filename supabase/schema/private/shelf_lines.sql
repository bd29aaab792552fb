-- The lines of all calls on these stores, or only of those in one year (`in_year`): how much of each part was counted, and how much was put on the
-- shelf. `part` is the name that all spellings of a part share. `n` numbers the counts of a part: a count has the same `n` as all that was put on the
-- shelf from then until the next count. What came before the first count has 0.
-- But a call that the database has opened for arrived goods doesn't count until somebody begins it.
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
