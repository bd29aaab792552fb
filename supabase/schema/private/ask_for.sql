-- Requests a special order for a call, and answers in words what became of it. If the call already has an undecided or approved request for the part,
-- only units that are still missing are requested. They are added to that request if it is undecided and the person's own; otherwise they get a
-- request of their own.
create or replace function private.ask_for(asked rn_special_orders) returns text language plpgsql as $$
declare
  its_part constant text := private.part_of(asked.product_id, asked.part_no, asked.distributor_id);
  stands rn_special_orders;
  more numeric;
begin
  if exists (select from rn_special_orders where id = asked.id) then return 'requested'; end if;
  select * into stands from rn_special_orders
  where visit_id = asked.visit_id and account_id = asked.account_id and status in ('requested', 'approved')
    and private.part_of(product_id, part_no, distributor_id) = its_part
  order by status = 'requested' and auth.uid() in (requested_by, raised_by) desc limit 1;
  if stands.id is not null then
    more := (select sum(qty) from private.owed(asked.visit_id) where awaited and part = its_part);
    if coalesce(more, 0) = 0 then return 'already requested'; end if;
    asked.qty := more;
    if stands.status = 'requested' and auth.uid() in (stands.requested_by, stands.raised_by) then
      update rn_special_orders set qty = qty + more where id = stands.id;
      -- If the request wasn't found, somebody has just decided it.
      if found then return 'requested'; end if;
    end if;
  end if;
  insert into rn_special_orders (id, distributor_id, account_id, product_id, part_no, description, qty, needed_by, note, visit_id, requested_by)
  values (asked.id, asked.distributor_id, asked.account_id, asked.product_id, asked.part_no, asked.description, asked.qty, asked.needed_by,
          asked.note, asked.visit_id, asked.requested_by);
  return 'requested';
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  return 'NOT REQUESTED — ' || sqlerrm;
end $$;
