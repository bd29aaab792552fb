-- Whether the store has bought something on a call, or waits for the credit memo for goods that it gave back. Such a call can't be closed as one
-- without a sale.
create or replace function private.has_bought(call uuid) returns boolean language plpgsql stable as $$
begin
  return exists (select from rn_visit_lines where visit_id = call and ordered > 0) or exists (
    select from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id
    where i.visit_id = call and i.status <> 'void' and i.kind <> 'credit' and l.qty > 0) or exists (
    select from private.owed(call) where qty < 0);
end $$;
