-- When special orders arrive, the database opens a call that orders them (`private.open_calls`). If some of them are then billed elsewhere or turned
-- down, this lowers the call's order to what still waits: otherwise the call would request the other units again. If it then orders nothing, it is
-- deleted. A call that somebody has saved since stays as it is.
-- `parts`: the parts that were billed or turned down, as `private.part_of` names them. `besides`: a call to leave alone, because its own paper bills
-- the goods.
create or replace function private.trim_opened_calls(store uuid, parts text[], besides uuid default null) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  opened uuid[];
begin
  if parts = '{}' then return; end if;
  with gone as (
    update rn_visit_lines l set ordered = nullif(least(l.ordered, (
      select coalesce(sum(o.qty), 0) from rn_special_orders o
      where o.account_id = store and o.status = 'fulfilled' and o.refused_at is null and o.invoice_id is null
        and private.part_of(o.product_id, o.part_no, o.distributor_id) = private.part_of(l.product_id, l.part_no, l.distributor_id))), 0)
    from rn_visits v
    where v.id = l.visit_id and v.account_id = store and v.id is distinct from besides
      and v.status = 'open' and v.source = 'app' and v.visited_by is null
      and private.part_of(l.product_id, l.part_no, l.distributor_id) = any (parts)
    returning l.visit_id
  )
  select array_agg(visit_id) into opened from gone;
  delete from rn_visits v
  where id = any (opened) and not exists (select from rn_visit_lines where visit_id = v.id and ordered is not null)
    and not exists (select from rn_invoices where visit_id = v.id);
end $$;
