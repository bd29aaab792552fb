-- Whether a call owes something that a document like `paper` could bill: one of the same kind, and handed over by the same person, rep or driver. A
-- special order counts only if that person has the goods, and if the store hasn't turned it down since the call was saved.
-- `beside`: true if the call has an open delivery. Then only goods that a driver can't bring count.
create or replace function private.is_owed(call uuid, paper rn_invoices, beside boolean default false) returns boolean language plpgsql stable as $$
begin
  return exists (
    select from private.order_of(call) o left join rn_products p on p.id = o.product_id
    where (o.kind, o.product_kind) = (paper.kind, coalesce(paper.product_kind, 'product'))
      and case when p.special_order is not true or o.qty < 0 or private.is_thrown_away(paper.account_id) then not beside else exists (
        select from rn_special_orders s
        where s.account_id = paper.account_id and s.invoice_id is null and private.is_at_hand(s, paper.status is not distinct from 'ordered')
          and not exists (
            select from rn_special_order_turndowns t join rn_visits v on v.id = call and t.requested_at > coalesce(v.heard_until, v.updated_at)
            where special_order_id = s.id and t.status = 'requested')
          and not (beside and private.is_at_hand(s, true)) and private.part_of(s.product_id, s.part_no, s.distributor_id) = o.part) end);
end $$;
