-- Decides what people may change on a document. First, some fields are set back to what they were, whatever was sent. Then some changes are refused,
-- each with its own sentence. After that, only the fields in `allowed` may differ. So a new field has to be added there: otherwise it can't change
-- once the document is signed or submitted.
create or replace function private.guard_invoice() returns trigger language plpgsql as $$
declare
  was_inked constant boolean := old.signature is not null or old.signed_on_paper;
  inked constant boolean := new.signature is not null or new.signed_on_paper;
  allowed rn_invoices := old;
begin
  -- Fields that stay as they are, without a refusal, whatever is sent.
  -- Only the database writes these:
  new.id := old.id; new.document_no := old.document_no; new.salesperson := old.salesperson; new.is_test := old.is_test;
  new.again := old.again; new.created_at := old.created_at; new.sent_at := old.sent_at; new.pulled_at := old.pulled_at;
  new.signature_cleared_at := old.signature_cleared_at; new.signature_cleared_by := old.signature_cleared_by;
  new.signature_clears := old.signature_clears;
  new.claim_week := old.claim_week; new.off_week := old.off_week;
  -- Without a week, the document would stand on no check-in sheet:
  new.week_ending := coalesce(new.week_ending, old.week_ending);
  -- These times are only written together with their status:
  if new.status <> 'ordered' or old.status = 'ordered' then new.ordered_at := old.ordered_at; end if;
  if new.status <> 'void' or old.status = 'void' then new.voided_at := old.voided_at; end if;
  if old.delivered_at is not null or new.status <> 'signed' or old.status = 'signed' then
    new.delivered_at := old.delivered_at; new.delivered_by := old.delivered_by;
  end if;
  -- Once the goods are handed over, the document keeps its day and its week:
  if old.delivered_at is not null then new.doc_date := old.doc_date; new.week_ending := old.week_ending; end if;
  -- When a signature is cleared, the document keeps the name of the person who has received the goods, because the next signing begins with it. It
  -- also keeps the way to pay, which is printed on it:
  if was_inked and not inked then new.received_by := old.received_by; new.paid_by := old.paid_by; end if;
  -- `unread_by` can only be emptied, `billed_twice` is only taken back by admins, and `pulled_lines` is only written together with `pulled_by`:
  if new.unread_by is not null then new.unread_by := old.unread_by; end if;
  if new.billed_twice <> old.billed_twice and (new.billed_twice or not private.is_admin()) then new.billed_twice := old.billed_twice; end if;
  new.pulled_lines := case
    when new.pulled_by is not distinct from old.pulled_by then old.pulled_lines when new.pulled_by is not null then new.pulled_lines end;

  -- Changes that are refused.
  -- A pull that isn't allowed, or that was made from other lines than the document has now, changes no row. It is no error, because the page for
  -- pulling counts the rows that come back.
  if new.pulled_by is distinct from old.pulled_by then
    if old.status <> 'ordered' or not private.may('pull_orders') then return null; end if;
    perform private.check(new.pulled_by is null or new.pulled_by = auth.uid(), 'This can only be recorded under your own login.');
    if new.pulled_lines is not null and not private.lines_stand(old.id, new.pulled_lines) then return null; end if;
  end if;
  if (new.doc_date, new.week_ending) is distinct from (old.doc_date, old.week_ending) then
    perform private.check_year(greatest(new.doc_date, new.week_ending), old.distributor_id);
  end if;
  -- Status and signature decide about goods and money, so the store and the login are locked first. Then the login's reach is checked again: it may
  -- have changed since the row was found.
  if (new.status, inked) <> (old.status, was_inked) then
    perform private.enter_store(old.account_id);
    perform private.check(not private.works() or old.account_id = private.this_store(), 'That store is outside your reach.');
  end if;
  perform private.check(private.works() or private.only_delivers(old, new), 'Your login may not change this on a delivery.');
  if new.status <> old.status then
    perform private.check(old.status <> 'void', 'A void document is never changed back.');
    perform private.check(new.status <> 'ordered' or new.kind <> 'credit', 'A credit memo is not sent to the warehouse.');
    perform private.check(new.status <> 'signed' or inked, 'Capture the signature first — Submit is the last step.');
    perform private.check((old.status, new.status) in (('draft', 'ordered'), ('draft', 'issued'), ('ordered', 'signed'), ('issued', 'signed'),
      ('ordered', 'void'), ('issued', 'void'), ('signed', 'void')), format('This document is %s and cannot become %s.', old.status, new.status));
  end if;
  if (new.signature, new.signed_on_paper, new.signed_at, new.received_by, new.paid_by, new.ink_id)
     is distinct from (old.signature, old.signed_on_paper, old.signed_at, old.received_by, old.paid_by, old.ink_id) then
    perform private.check('void' not in (old.status, new.status), 'A void document is never changed back.');
    perform private.check(not (was_inked and inked), 'This document is already signed. Clear the signature first, then sign again.');
    perform private.check(not inked or not private.is_borrowed_ink(new.id, new.signature, new.signed_at, private.signed_for(new)),
      'This signature was given for other lines. It has to be signed again.');
  end if;
  if new.customer_po is distinct from old.customer_po and was_inked and old.delivered_at is not null and old.status <> 'void' then
    perform private.check(private.is_admin()
      or coalesce((select rep_po_after_close from rn_distributor_settings where distributor_id = old.distributor_id), true),
      'This document is closed. Only a distributor admin can change its PO.');
  end if;
  if old.status = 'ordered' and (new.warehouse_confirmed_at, new.rides_on) is distinct from (old.warehouse_confirmed_at, old.rides_on) then
    perform private.check(private.may('pull_orders'), 'Your login may not change this on a delivery.');
  end if;
  if old.status = 'draft' then
    -- A draft that is moved to another store doesn't take its call along.
    if new.account_id <> old.account_id and new.visit_id = old.visit_id then new.visit_id := null; end if;
    if new.visit_id is distinct from old.visit_id then perform private.check_call(new.visit_id, new.account_id); end if;
  end if;

  -- Fields that may change: of a draft without a signature nearly all, and later only those that are listed here.
  if old.status = 'draft' and not was_inked then
    if (new.territory_id, new.account_id) is distinct from (old.territory_id, old.account_id) then
      new.territory_id := private.giving_territory(new.territory_id, new.account_id);
    end if;
    allowed := new;
    allowed.warehouse_confirmed_at := old.warehouse_confirmed_at; allowed.rides_on := old.rides_on;
  else
    allowed.status := new.status; allowed.ordered_at := new.ordered_at; allowed.voided_at := new.voided_at;
    allowed.delivered_at := new.delivered_at; allowed.delivered_by := new.delivered_by;
    allowed.signature := new.signature; allowed.signed_on_paper := new.signed_on_paper; allowed.signed_at := new.signed_at;
    allowed.received_by := new.received_by; allowed.paid_by := new.paid_by; allowed.ink_id := new.ink_id;
    allowed.customer_po := new.customer_po; allowed.notes := new.notes; allowed.unread_by := new.unread_by;
    allowed.billed_twice := new.billed_twice; allowed.printed_at := new.printed_at; allowed.spiff_paid_outside_at := new.spiff_paid_outside_at;
    if old.status = 'draft' or new.status = 'signed' and old.status <> 'signed' then
      allowed.doc_date := new.doc_date; allowed.week_ending := new.week_ending;
    end if;
    -- A signed draft may get another call, because calls can be merged after somebody has signed.
    if old.status = 'draft' then allowed.visit_id := coalesce(new.visit_id, old.visit_id); end if;
    if old.status = 'ordered' then
      allowed.pulled_by := new.pulled_by; allowed.pulled_lines := new.pulled_lines;
      allowed.warehouse_confirmed_at := new.warehouse_confirmed_at; allowed.rides_on := new.rides_on;
    end if;
    if not was_inked and old.status in ('ordered', 'issued') and old.delivered_at is null then allowed.tax_amount := new.tax_amount; end if;
  end if;
  perform private.check(allowed is not distinct from new,
    'This document has been submitted, so its store, addresses and dates can no longer change.');

  -- Fields that follow from the change.
  -- Once its goods are handed over, a document is filed under the week of that day, or under a later one if it was filed there already. If that week
  -- is turned in, it is filed under the next open one. A document without a week gets none.
  if old.delivered_at is null and new.status = 'signed' then
    new.week_ending := case when old.week_ending is not null then private.open_week(
      greatest(old.week_ending, new.week_ending, private.pay_week(new.doc_date, old.distributor_id)), old.account_id) end;
  end if;
  -- The goods come off the van of the territory that the store is on when it signs, or when the document is issued unsigned. The store may have been
  -- moved since the draft was made, and its former rep's van must not be emptied. Only a document that was signed without signal, before it was sent
  -- here, names its territory itself.
  if old.status = 'draft' and (inked and not was_inked or not inked and new.status = 'issued') then
    new.territory_id := private.giving_territory(
      case when new.signed_at < old.created_at then old.territory_id else (select territory_id from accounts where id = new.account_id) end,
      new.account_id);
  end if;
  return new;
end $$;
