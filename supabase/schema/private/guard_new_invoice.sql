-- Guards new documents that pages write. They begin as drafts, or go to the warehouse at once (`ordered`), which a credit memo can't. Signatures and
-- whatever else comes later are left out here, even if the page sends them: they are written as changes (`private.guard_invoice`).
create or replace function private.guard_new_invoice() returns trigger language plpgsql as $$
begin
  -- A document that is on file already is left to the primary key, whose error tells the page that its first try was saved. The lock keeps the row
  -- until then.
  perform from rn_invoices where id = new.id for key share;
  if found then return new; end if;

  perform private.enter_store(new.account_id);
  perform private.check(rn_can('invoice') and new.account_id = private.this_store(),
    'Your login may not raise documents for this store.');
  perform private.check(exists (select from rn_distributor_settings where distributor_id = new.distributor_id and document_prefix is not null),
    'This distributor is not set up yet, so its documents cannot be numbered.');
  perform private.check_call(new.visit_id, new.account_id);
  perform private.check(new.status = 'draft' or new.status = 'ordered' and new.kind <> 'credit', 'A new document starts as a draft.');

  new.territory_id := private.giving_territory(new.territory_id, new.account_id);
  new.signature := null; new.signed_on_paper := false; new.signed_at := null; new.received_by := null; new.paid_by := null;
  new.ink_id := null;
  new.signature_cleared_at := null; new.signature_cleared_by := null; new.signature_clears := 0;
  new.pulled_by := null; new.pulled_at := null; new.pulled_lines := null; new.warehouse_confirmed_at := null; new.rides_on := null;
  new.delivered_at := null; new.delivered_by := null; new.sent_at := null; new.voided_at := null;
  new.claim_week := null; new.off_week := null;
  if new.status = 'draft' then new.ordered_at := null; end if;
  new.created_at := clock_timestamp();
  -- A page sends no week as long as it doesn't know which weekday ends the week.
  new.week_ending := coalesce(new.week_ending, private.pay_week(new.doc_date, new.distributor_id));
  perform private.check_year(greatest(new.doc_date, new.week_ending), new.distributor_id);
  return new;
end $$;
