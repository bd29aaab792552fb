create table rn_invoices (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  territory_id uuid,
  visit_id uuid,
  raised_by uuid,
  kind text not null check (kind in ('product', 'oem', 'credit')),
  product_kind text check (product_kind in ('product', 'equipment', 'promo')),
  status text not null default 'draft' check (status in ('draft', 'ordered', 'issued', 'signed', 'void')),
  document_no text,
  doc_date date not null default private.today(private.my_distributor()),
  week_ending date,
  -- The week whose check-in sheet counts the document, if that isn't the one of `week_ending`.
  claim_week date,
  -- Set if the document was voided, or its signature cleared, after a turned-in sheet had counted it as sold. That sheet keeps it. A void document is
  -- taken off the sales by the sheet of this later week. If only the signature is missing, this is the week that has counted the document, and
  -- nothing is taken off.
  off_week date,
  customer_no text,
  salesperson text,
  bill_to_name text,
  bill_to_address text,
  bill_to_city text,
  bill_to_state text,
  bill_to_postal_code text,
  ship_to_name text,
  ship_to_address text,
  ship_to_city text,
  ship_to_state text,
  ship_to_postal_code text,
  ship_to_ref text,
  customer_po text,
  notes text,
  tax_amount numeric(12,2),
  signature text check (private.is_ink(signature)),
  signed_on_paper boolean not null default false,
  signed_at timestamptz,
  received_by text,
  paid_by text check (paid_by in ('charge', 'check', 'cash', 'card')),
  -- The signature's own id, made on the device. The time alone wouldn't tell the signatures of two people apart.
  ink_id uuid,
  signature_cleared_at timestamptz,
  signature_cleared_by uuid,
  signature_clears integer not null default 0,
  ordered_at timestamptz,
  pulled_by uuid,
  pulled_at timestamptz,
  -- The lines as the person who pulled the delivery has seen them, each with `id`, `part_no` and `qty`. Null if the page didn't send them.
  pulled_lines jsonb,
  warehouse_confirmed_at timestamptz,
  rides_on uuid,
  delivered_at timestamptz,
  delivered_by uuid,
  printed_at timestamptz,
  sent_at timestamptz,
  voided_at timestamptz,
  spiff_paid_outside_at timestamptz,
  is_test boolean not null default false,
  -- Whether somebody has agreed to make this document a second time, though the call had nothing more to bill.
  again boolean not null default false,
  -- The person who made the document, until they have read what somebody else's save has changed: the document is void because nothing was left on
  -- it, or the paper of its call bills more than the call orders.
  unread_by uuid,
  -- Whether another document of the call bills the same goods, and saves can correct neither, for instance because the store has signed both. The
  -- office is told until one is void, or an admin says that both are right.
  billed_twice boolean not null default false,
  created_at timestamptz not null default clock_timestamp(),
  signed_pay_method text check (signed_pay_method in ('net30', 'check', 'cash', 'card')),
  unique (distributor_id, document_no),
  unique (distributor_id, id),
  foreign key (distributor_id, rides_on) references rn_stock_docs(distributor_id, id) on delete set null (rides_on),
  foreign key (distributor_id, visit_id) references rn_visits(distributor_id, id) on delete set null (visit_id)
);
call private.guard_figures('rn_invoices');

-- A store reads its own paper once it is signed.
alter table rn_invoices enable row level security;

create policy reads on rn_invoices for select using (distributor_id = (select private.my_distributor()) and (
  account_id = (select private.this_store()) or case (select private.reach())
    when 'every store' then true
    when 'stores' then account_id in (select * from private.worked_accounts())
    when 'own stores' then status = 'signed' and account_id in (select * from private.own_accounts())
    else ordered_at is not null and (select private.makes_deliveries()) end));
create policy adds on rn_invoices for insert with check (private.check(
  distributor_id = (select private.my_distributor())
  and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())),
  'That store is outside your reach.'));
create policy changes on rn_invoices for update
  using (distributor_id = (select private.my_distributor()) and (
    account_id = (select private.this_store()) or case (select private.reach())
      when 'every store' then true
      when 'stores' then account_id in (select * from private.worked_accounts())
      else ordered_at is not null and (select private.makes_deliveries()) end))
  with check (private.check(
    distributor_id = (select private.my_distributor()) and (
      account_id = (select private.this_store()) or (select private.makes_deliveries()) or account_id in (select * from private.worked_accounts())),
    'That store is outside your reach.'));
create policy removes on rn_invoices for delete using (distributor_id = (select private.my_distributor())
  and ((select private.is_admin()) or status <> 'void' and account_id in (select * from private.worked_accounts())));
create policy colleagues on rn_invoices as restrictive
  with check (private.check(private.is_colleague(raised_by) and private.is_colleague(delivered_by), 'That person does not belong to this distributor.'));

-- Drivers who may not see prices don't find documents with tax. Hiding only the column `tax_amount` wouldn't do: a page that asks for whole rows
-- would be refused.
create policy prices on rn_invoices as restrictive for select
  using ((select private.sees_prices()) or coalesce(tax_amount, 0) = 0 or id = (select private.this_paper()));

create index on rn_invoices (visit_id);
create index on rn_invoices (account_id, doc_date);

-- Pages read the documents of a week in parts, in the order of their ids. Without this index, Postgres may go through all documents by their ids.
create index on rn_invoices (distributor_id, week_ending, id);
create index on rn_invoices (distributor_id, claim_week) where claim_week is not null;
create index on rn_invoices (distributor_id, off_week) where off_week is not null;
create index on rn_invoices (distributor_id, doc_date, created_at);
create index on rn_invoices (rides_on);
create index on rn_invoices (distributor_id, status) where ordered_at is not null;
create index on rn_invoices (account_id) where status in ('draft', 'ordered', 'issued');
create index on rn_invoices (unread_by) where unread_by is not null;
create index on rn_invoices (distributor_id) where billed_twice;

create or replace trigger rn_invoices_05_id before update of id on rn_invoices for each row when (new.id <> old.id) execute function private.keep_id();

-- Trigger for new calls and documents, whose `account_id` is no foreign key. If their store is being deleted at this moment, they wait here, and are
-- then refused.
create trigger rn_invoices_05_store before insert on rn_invoices for each row execute function private.hold_store();

-- People can only delete drafts, void documents, and orders without lines. Such an order is left over when making paper has failed half way. If its
-- signature was cleared, it had been signed for, and stays.
-- If a turned-in payment keeps somebody from deleting a draft, that person now reads which week has to be reopened first.
-- The week that is named is the one whose check-in sheet has the payment: a sheet that was turned in for several weeks has the name of the
-- last one, and only that can be reopened.
create trigger rn_invoices_10_guard_delete before delete on rn_invoices
  for each row when (private.from_page()) execute function private.guard_committed_invoice();

-- Guards new documents that pages write. They begin as drafts, or go to the warehouse at once (`ordered`), which a credit memo can't. Signatures and
-- whatever else comes later are left out here, even if the page sends them: they are written as changes (`private.guard_invoice`).
create trigger rn_invoices_10_guard_insert before insert on rn_invoices
  for each row when (private.from_page()) execute function private.guard_new_invoice();

-- Decides what people may change on a document. First, some fields are set back to what they were, whatever was sent. Then some changes are refused,
-- each with its own sentence. After that, only the fields in `allowed` may differ. So a new field has to be added there: otherwise it can't change
-- once the document is signed or submitted.
create trigger rn_invoices_10_guard_update before update on rn_invoices
  for each row when (private.from_page()) execute function private.guard_invoice();

-- Notes on a document how its store pays when its signature arrives. A signature that is cleared takes the note along.
create trigger rn_invoices_20_pay_method before update of signature, signed_on_paper, signed_pay_method on rn_invoices
  for each row execute function private.note_pay_method();

-- Trigger for documents: gives a new one its number, and notes when a document was signed, sent to the warehouse, handed over or voided.
create trigger rn_invoices_20_stamp before insert or update on rn_invoices for each row execute function private.stamp_invoice();

-- Trigger for documents that take goods off a van: locks the van, so that people who do this at the same moment take turns.
create trigger rn_invoices_25_van before update on rn_invoices for each row
  when (old.status = 'draft' and new.status = 'issued') execute function private.take_turns();

-- A turned-in sheet keeps what it has counted as sold, whatever becomes of the paper. `off_week`: the week whose sheet takes a void document off
-- again. If only the signature was cleared, it is the week that has counted the document, and nothing is taken off.
create trigger rn_invoices_26_sold before update on rn_invoices for each row
  when (old.delivered_at is not null and old.status <> 'void' and (new.status = 'void' or (new.signed_at is null) <> (old.signed_at is null)))
  execute function private.keep_sold();

-- Trigger for a document that is deleted: its special orders go onto another document of its call, or wait again.
create trigger rn_invoices_30_release before delete on rn_invoices for each row execute function private.release_invoice();
create trigger rn_invoices_30_totals after insert on rn_invoices for each row execute function private.open_totals();

-- If a call or a document is corrected to another store, its rows in another table follow. The arguments name that table, and its column with the id
-- of the call or document.
create trigger rn_invoices_40_lines after update of account_id on rn_invoices for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_invoice_lines', 'invoice_id');

-- Moves stock when a document's goods are handed over: the rep's come off the van, a driver's out of the warehouse.
--   - If the books have no such place, only special orders are moved, from where they lie.
--   - A credit memo's quantities are negative, so its goods come back onto the van.
--   - Parts that the manufacturer bills (OEM) are moved only if the place has them on its books.
--   - When a document is voided, its goods are booked back.
-- Without a warehouse in the books, special orders are booked onto the van when they arrive, even those that lie in the warehouse building
-- for a driver. If a count of the van has found such goods missing since, the count has taken them off its stock, so the delivery doesn't take them
-- off again.
create trigger rn_invoices_40_stock after update on rn_invoices for each row
  when (old.status <> new.status) execute function private.move_stock();

-- Books pulled goods back into the warehouse: all of a delivery that isn't made, or what the store didn't take of one that is signed. That is only
-- needed if somebody has counted the part since the pull: otherwise these goods are still in the warehouse's books.
create trigger rn_invoices_41_back after update on rn_invoices for each row
  when (old.status = 'ordered' and old.delivered_at is null and old.pulled_at is not null and (new.pulled_at is null or new.status in ('void', 'signed')))
  execute function private.bring_delivery_back();
create trigger rn_invoices_41_totals after update of account_id on rn_invoices for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_invoice_totals', 'invoice_id');
create trigger rn_invoices_42_totals after update on rn_invoices for each row
  when (old.week_ending is distinct from new.week_ending) execute function private.file_totals();
create trigger rn_invoices_45_tally after insert or update or delete on rn_invoices for each row execute function private.tally_invoice();

-- Once a document is signed, the machines that it sells are the store's own: each gets a row in `rn_account_equipment`. If the document is signed
-- again later, no more rows are written. If it is voided, its rows are deleted. Machines that are written off to a throw-away account get none.
create trigger rn_invoices_50_machines after update on rn_invoices for each row
  when (old.status <> new.status) execute function private.hand_over_machines();

-- Trigger for documents that become void or go to a driver: decides anew which of the call's documents bill which special orders. If this one had
-- billed some, a finished call can bill arrived special orders again.
create trigger rn_invoices_55_specials after update on rn_invoices for each row
  when (old.status <> 'void' and new.status = 'void') execute function private.release_special_orders();

-- When a draft is sent to the warehouse, a driver hands over its goods in place of the rep. Which special orders it bills depends on that.
create trigger rn_invoices_56_specials after update on rn_invoices for each row
  when (old.status = 'draft' and new.status = 'ordered') execute function private.release_special_orders();

-- Brings the status of a call up to date when one of its documents is made, deleted or moved to another call, or changes its own status. A call that
-- has no documents left is complete if it was closed without a sale, and open otherwise.
create trigger rn_invoices_60_settle after insert or update or delete on rn_invoices for each row execute function private.settle_visit();

-- Trigger that has a store's `private.purchase_years` added up anew when one of its purchases is made, changed or deleted.
create trigger rn_invoices_70_purchase_delete after delete on rn_invoices for each row
  when (private.is_purchase(old)) execute function private.purchase_moved();
create trigger rn_invoices_70_purchase_insert after insert on rn_invoices for each row
  when (private.is_purchase(new)) execute function private.purchase_moved();

-- A store's `private.purchase_years` are also added up anew when a purchase goes to another call.
create or replace trigger rn_invoices_70_purchase_update after update on rn_invoices for each row
  when ((private.is_purchase(old) or private.is_purchase(new))
    and (private.is_purchase(old), old.account_id, old.visit_id, old.doc_date, old.is_test)
      is distinct from (private.is_purchase(new), new.account_id, new.visit_id, new.doc_date, new.is_test))
  execute function private.purchase_moved();
