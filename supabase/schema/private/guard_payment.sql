-- Decides what people may change on a payment:
--   - It may move from a void document to the one that replaces it, so that the money counts once. If a draft is deleted because another document of
--     its call was voided, the draft's payment moves to the void document, and waits there.
--   - The amount, the way to pay, the reference and the notes may change while the document is a draft, or after its signature was cleared, until the
--     goods are handed over. The person who changes them is then named as the one who has received the money. Once the payment stands on a turned-in
--     check-in sheet, only an admin may change them.
--   - A payment that is sent again as it is changes nothing, and is accepted.
create or replace function private.guard_payment() returns trigger language plpgsql as $$
declare
  becomes rn_payments := old;
begin
  becomes.method := new.method; becomes.amount := new.amount; becomes.reference := new.reference; becomes.notes := new.notes;
  if becomes is distinct from old then
    becomes.received_by := auth.uid();
    perform private.check(private.is_admin() or not private.is_turned_in(old), 'This week has been turned in, so its money can no longer change.');
  end if;
  if new.invoice_id is distinct from old.invoice_id then
    becomes.invoice_id := new.invoice_id; becomes.moved_from := old.invoice_id;
  end if;
  perform private.check(becomes is not distinct from old or exists (
    select from rn_invoices was
    join rn_invoices next on next.account_id = was.account_id and next.visit_id is not distinct from was.visit_id
    where was.id = old.invoice_id and next.id = new.invoice_id and case
      when next.id <> was.id then
        (was.status, next.status) = ('draft', 'void')
        or was.status = 'void' and next.status <> 'void' and not exists (select from rn_payments where returns = old.id)
      when was.signature is null and not was.signed_on_paper and was.signature_clears > 0 then was.status <> 'void' and was.delivered_at is null
      else was.status = 'draft' end),
    'A payment only moves from a void document to the one that replaces it.');
  return becomes;
end $$;
