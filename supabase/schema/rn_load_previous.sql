-- For each part that these stores have ordered before: the last order of it, and how many orders (`n`) and units (`total`) there were. Stores to
-- which drivers deliver don't count in these sums, and their last order is answered only if no other store has ordered the part: then `mine` is
-- false.
-- The quantities are what the stores got, not what they had ordered.
create or replace function rn_load_previous(p_accounts uuid[]) returns jsonb
language sql stable set search_path = public, pg_temp as $$
  with ordered as materialized (
    select v.account_id, v.visit_date, v.created_at, l.id, l.part_no, coalesce(l.delivered, l.ordered) as qty, not private.is_driven(v.account_id) as mine
    from rn_visits v
    join rn_visit_lines l on l.visit_id = v.id and coalesce(l.delivered, l.ordered) > 0
    where v.account_id = any (p_accounts)
  ),
  spelling as materialized (
    select w.part_no, private.part_name(c.part_no, w.part_no) as part
    from (select distinct part_no from ordered) w
    left join private.product_of(w.part_no) c on true
  ),
  ranked as (
    select *, row_number() over (partition by part order by mine desc, visit_date desc, created_at desc, id) as nth,
           count(*) filter (where mine) over (partition by part) as n, coalesce(sum(qty) filter (where mine) over (partition by part), 0) as total
    from ordered join spelling using (part_no)
  )
  select coalesce(jsonb_agg(jsonb_build_object(
    'raw', part_no, 'qty', qty, 'when', visit_date, 'account_id', account_id, 'mine', mine, 'n', n, 'total', total) order by part), '[]')
  from ranked where nth = 1 $$;
