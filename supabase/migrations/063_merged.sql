-- As before. And if nobody has begun the kept call, because the database had opened it for arrived goods, it counts as begun by the person who made
-- the first of the others. It then takes the day and the week of that call, too, because a check-in sheet may have listed that one already.
create or replace function private.take_along(kept uuid, others uuid[]) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_visits set merged = merged || others || array(select unnest(v.merged) from rn_visits v where v.id = any (others)) where id = kept;
  update rn_visits v set visited_by = begun.visited_by, visit_date = begun.visit_date, week_ending = begun.week_ending
  from (
    select visited_by, visit_date, week_ending from rn_visits
    where id = any (others) and visited_by is not null order by array_position(others, id) limit 1) begun
  where v.id = kept and v.visited_by is null and v.source = 'app';
  update rn_invoices set visit_id = kept where visit_id = any (others);
  delete from rn_special_orders o using (
    select id, row_number() over (
      partition by private.part_of(product_id, part_no, distributor_id)
      order by status = 'requested', array_position(kept || others, visit_id), requested_at, id) as nth
    from rn_special_orders where visit_id = any (kept || others) and status in ('requested', 'approved')
  ) r
  -- The row's own status is asked again, because somebody may just have approved the request.
  where o.id = r.id and r.nth > 1 and o.status = 'requested';
  update rn_special_orders set visit_id = kept where visit_id = any (others);
end $$;
