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
