set local check_function_bodies = off;

-- Which of these calls still owe something (`private.owed`). Their paper may be with the warehouse, and the rep has more to bill all the same.
create or replace function rn_calls_owing(p_visits uuid[]) returns uuid[] language sql stable as $$
  select array(select id from unnest(p_visits) id where exists (select from private.owed(id) where qty <> 0)) $$;

-- As before, but since the last count, returned goods are no negative sales: the next count tells what had sold. Nor does it matter what a call has
-- ordered that nobody has begun: those goods are still on their way.
create or replace function private.count_spans(accounts uuid[])
returns table (account_id uuid, part text, written text, visit_id uuid, visit_date date, prev_date date, prev_counted numeric, counted numeric,
               moved numeric, moved_now numeric, sold numeric)
language sql stable as $$
  with span as (
    select account_id, part, n, sum(put) as moved, (array_agg(part_no order by visit_date desc, week_ending desc, id desc))[1] as written,
           (array_agg(visit_id) filter (where counted is not null))[1] as visit_id, max(visit_date) filter (where counted is not null) as day,
           max(counted) as counted, max(put) filter (where counted is not null) as own
    from private.shelf_lines(accounts) l
    where n > 0 and not exists (select from rn_visits where id = l.visit_id and visited_by is null and source = 'app')
    group by account_id, part, n
  )
  select s.account_id, s.part, coalesce(e.written, s.written), e.visit_id, e.day, s.day, s.counted, e.counted, s.moved, coalesce(e.own, 0),
         case when e.n is null then greatest(0, s.moved) else s.counted + s.moved - e.counted end
  from span s
  left join span e on e.account_id = s.account_id and e.part = s.part and e.n = s.n + 1 $$;
