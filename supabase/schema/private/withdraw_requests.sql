-- Deletes a call's requests for special orders whose parts it doesn't order any more. Requests that somebody has decided stay.
create or replace function private.withdraw_requests(call uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  delete from rn_special_orders o where visit_id = call and status = 'requested' and not exists (
    select from rn_visit_lines l where l.visit_id = call and ordered > 0
      and private.part_of(l.product_id, l.part_no, l.distributor_id) = private.part_of(o.product_id, o.part_no, o.distributor_id));
end $$;
