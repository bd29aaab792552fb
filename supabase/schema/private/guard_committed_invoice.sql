-- People can only delete drafts, void documents, and orders without lines. Such an order is left over when making paper has failed half way. If its
-- signature was cleared, it had been signed for, and stays.
create or replace function private.guard_committed_invoice() returns trigger language plpgsql as $$
begin
  perform private.check(old.status in ('draft', 'void')
    or old.status = 'ordered' and old.signature is null and not old.signed_on_paper and old.signature_clears = 0 and old.delivered_at is null
      and not exists (select from rn_invoice_lines where invoice_id = old.id),
    'This document has been submitted. Void it instead of deleting it.');
  perform private.check(old.status <> 'draft' or private.is_admin() or not exists (
    select from rn_payments where invoice_id = old.id and created_at >= old.created_at and moved_from is null and private.is_turned_in(rn_payments)),
    'This week has been turned in, so its money can no longer change.');
  return old;
end $$;
