-- Answers a store's machines, agreements and receipts, as the Equipment card shows them. After a change, `rn_equipment_place`,
-- `rn_equipment_collect`, `rn_equipment_undo` and `rn_equipment_delete` answer the same, together with
--   `changed`  machines that others have changed since the person saw them; if there are any, nothing was written
--   `stock`    the stock locations that the machines left or joined
-- Each of these functions writes machines, paper and stock movements together, or none of them. The ids come from the device, so a change that is
-- sent again is made only once.
create or replace function rn_equipment(p_account uuid) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'machines', (
      select coalesce(jsonb_agg(to_jsonb(e) || jsonb_build_object('document_no', i.document_no)
               order by e.removed_on nulls first, e.placed_on, e.part_no, e.id), '[]')
      from rn_account_equipment e left join rn_invoices i on i.id = e.invoice_id where e.account_id = p_account),
    'agreements', (
      select coalesce(jsonb_agg(a order by agreement_date desc, id), '[]') from rn_equipment_agreements a where account_id = p_account),
    'receipts', (select coalesce(jsonb_agg(r order by return_date desc, id), '[]') from rn_equipment_returns r where account_id = p_account)) $$;
