-- Decides which of the store's special orders this document bills (`invoice_id`), so that no goods are billed twice or requested again.
--   - The units on its lines go to special orders of the same part: first to those that lie with the person who hands over the goods, then to those
--     that the document had already, then to those that arrived first.
--   - A special order that the document had already, and that lies with this person, stays on it even if the units don't suffice.
--   - When a part comes off the document, its special orders go to another document of the call that has the part, or else wait again. If the goods
--     of that other document have left already, it only takes what had arrived before that, and no more than its lines have.
-- `going`: the document is being deleted, so its lines don't count.
-- While a store's wish to turn a special order down waits for approval, the special order counts as lying with somebody else, so that the
-- document bills others first.
create or replace function private.carry_special_orders(document uuid, going boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  d record;
begin
  select i.distributor_id, i.account_id, visit_id, i.status = 'ordered' as delivered, coalesce(carried_by_rep, false) as carried into d
  from rn_invoices i left join rn_visits v on v.id = visit_id where i.id = document;
  if not exists (select from rn_special_orders where account_id = d.account_id
                 and (invoice_id = document or invoice_id is null and status = 'fulfilled' and refused_at is null)) then return; end if;

  with line as (
    select i.id as carrier, i.created_at, p.part, sum(l.qty) as qty,
      case when i.status in ('issued', 'signed') or i.delivered_at is not null then coalesce(i.delivered_at, i.created_at) end as gone_at
    from rn_invoices i
    join rn_invoice_lines l on l.invoice_id = i.id and l.qty > 0
    cross join lateral (select private.part_of(l.product_id, l.part_no, l.distributor_id) as part) p
    where (i.id = document and not going or i.id <> document and i.visit_id = d.visit_id) and i.status <> 'void'
    group by i.id, p.part
  ), waiting as (
    select o.id, o.invoice_id, o.qty, o.fulfilled_at, p.part, lies_there, coalesce(sum(o.qty) over (
             partition by p.part order by lies_there desc, o.invoice_id is null, o.fulfilled_at, o.id
             rows between unbounded preceding and 1 preceding), 0) as before
    from rn_special_orders o
    cross join lateral (select private.part_of(o.product_id, o.part_no, o.distributor_id) as part) p
    left join rn_special_order_turndowns t on special_order_id = o.id and t.status = 'requested'
    cross join lateral (select private.is_at_hand(o, d.delivered) as is_with_him offset 0) h
    cross join lateral (select is_with_him and t.id is null as lies_there) w
    where o.account_id = d.account_id and (o.invoice_id = document
      -- Arrived special orders that are on no document yet. If this document bills their part, it fills them even when their goods lie with somebody
      -- else: otherwise the store would be billed for these, too. Left out are goods in the warehouse that are still to come onto a van with a load,
      -- unless the rep has taken over the call's delivery from a driver.
      or o.invoice_id is null and o.status = 'fulfilled' and o.refused_at is null
        and (is_with_him or o.van_id is not null or d.carried or private.is_at_hand(o)))
  ), settled as (
    select w.id, case
      when here.part is not null then case when w.invoice_id = document and lies_there or w.before < here.qty then document end
      when w.invoice_id = document then (
        select carrier from line l
        where l.part = w.part and (gone_at is null or w.fulfilled_at < gone_at and w.before + w.qty <= l.qty - (
          select coalesce(sum(o.qty), 0) from rn_special_orders o
          where o.invoice_id = carrier and private.part_of(o.product_id, o.part_no, o.distributor_id) = w.part))
        order by created_at, carrier limit 1)
    end as carrier
    from waiting w left join line here on here.carrier = document and here.part = w.part
  )
  update rn_special_orders o set invoice_id = s.carrier, invoiced_at = case when s.carrier is not null then now() end
  from settled s
  where o.id = s.id and o.invoice_id is distinct from s.carrier and (o.invoice_id is null or o.invoice_id = document);

  perform private.trim_opened_calls(d.account_id, array(
    select private.part_of(product_id, part_no, distributor_id) from rn_special_orders where invoice_id = document), d.visit_id);
end $$;
