-- Gives the call that is kept in a merge the paper and the special orders of the others. Their later saves go there, too. Only void documents can be
-- among the paper: they go along because of the money that was taken on them. Special orders go along so that nobody requests them again.
-- Of several undecided requests for the same part, only that of the first call stays, and none if another request for it is approved already.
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
  -- The row's own status is asked again, because somebody may just have approved the request.
  where o.id = r.id and r.nth > 1 and o.status = 'requested';
  update rn_special_orders set visit_id = kept where visit_id = any (others);
end $$;
