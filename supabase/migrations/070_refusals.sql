-- As before. If a turned-in payment keeps somebody from deleting a draft, that person now reads which week has to be reopened first.
create or replace function private.guard_committed_invoice() returns trigger language plpgsql as $$
declare
  -- The last week whose payment on a draft can no longer change; null if there is none.
  turned_in constant date := (select max(week_ending) from rn_payments
    where invoice_id = old.id and old.status = 'draft' and created_at >= old.created_at and moved_from is null and private.is_turned_in(rn_payments));
begin
  perform private.check(old.status in ('draft', 'void')
    or old.status = 'ordered' and old.signature is null and not old.signed_on_paper and old.signature_clears = 0 and old.delivered_at is null
      and not exists (select from rn_invoice_lines where invoice_id = old.id),
    'This document has been submitted. Void it instead of deleting it.');
  perform private.check(turned_in is null or private.is_admin(), format(
    'Its payment of the week ending %s is turned in. Reopen that week under Check-in first, or have a distributor admin reopen it.',
    to_char(turned_in, 'MM/DD/YYYY')));
  return old;
end $$;
