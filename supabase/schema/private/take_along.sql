-- The call that is kept takes in the others, whose saves go there from now on. Void paper goes along, because of the money that was taken on it, and
-- what was asked for, so that nobody asks again. Of two requests for a part that nobody has decided yet the one of the figure that stands is left.
create or replace function private.take_along(kept uuid, others uuid[]) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_visits set merged = merged || others || array(select unnest(v.merged) from rn_visits v where v.id = any (others)) where id = kept;
  update rn_invoices set visit_id = kept where visit_id = any (others);
  delete from rn_special_orders o using (
    select id, row_number() over (
      partition by private.part_of(product_id, part_no, distributor_id)
      order by status = 'requested', array_position(kept || others, visit_id), requested_at, id) as nth
    from rn_special_orders where visit_id = any (kept || others) and status in ('requested', 'approved')
  ) r
  -- Of the row itself: somebody may be approving it.
  where o.id = r.id and r.nth > 1 and o.status = 'requested';
  update rn_special_orders set visit_id = kept where visit_id = any (others);
end $$;
