-- People can only delete drafts, void documents, and orders without lines. Such an order is left over when making paper has failed half way. If its
-- signature was cleared, it had been signed for, and stays.
-- If a turned-in payment keeps somebody from deleting a draft, that person now reads which week has to be reopened first.
-- The week that is named is the one whose check-in sheet has the payment: a sheet that was turned in for several weeks has the name of the
-- last one, and only that can be reopened.
create or replace function private.guard_committed_invoice() returns trigger language plpgsql as $$
declare
  -- The week of the last check-in sheet with a payment on a draft that can no longer change; null if there is none.
  turned_in constant date := (
    select max(coalesce((
      select min(s.week_ending) from rn_week_checkins s
      where s.territory_id = private.sheet_of(p.account_id, p.week_ending) and submitted_at is not null and s.week_ending >= p.week_ending - 3),
      p.week_ending))
    from rn_payments p
    where invoice_id = old.id and old.status = 'draft' and created_at >= old.created_at and moved_from is null and private.is_turned_in(p));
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
