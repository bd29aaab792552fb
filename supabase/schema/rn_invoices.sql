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
  -- On which week's check-in sheet it stands, where that is not its own. What a turned-in sheet has counted stays there: void paper comes off this
  -- later one, and while only its ink is cleared, that is the sheet's own week.
  claim_week date,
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
  -- The signature's own id, made on the device: a moment tells two people's ink not apart.
  ink_id uuid,
  signature_cleared_at timestamptz,
  signature_cleared_by uuid,
  signature_clears integer not null default 0,
  ordered_at timestamptz,
  pulled_by uuid,
  pulled_at timestamptz,
  -- The lines that were seen by whoever pulled it, each with `id`, `part_no` and `qty`. Null where the page named none.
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
  -- Made a second time by consent, where the call had nothing more to bill.
  again boolean not null default false,
  -- Whoever raised it, until they have read that other paper of its call bills the same goods.
  unread_by uuid,
  -- The store has signed for the same goods on other paper of its call: the office is told until one is void, or an admin says that both are right.
  billed_twice boolean not null default false,
  created_at timestamptz not null default clock_timestamp(),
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

-- Rows are kept, and not the column: a page that asks for all of a row would be refused.
create policy prices on rn_invoices as restrictive for select
  using ((select private.sees_prices()) or coalesce(tax_amount, 0) = 0 or id = (select private.this_paper()));

create index on rn_invoices (visit_id);
create index on rn_invoices (account_id, doc_date);

-- In the order in which a week's documents are paged: otherwise the engine may well walk through all documents by their ids.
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

-- Calls and documents carry no key to their store. What is written while the store is deleted waits here, and is then refused.
create trigger rn_invoices_05_store before insert on rn_invoices for each row execute function private.hold_store();

-- An order without lines is left behind by a raise that failed half way. One whose ink was cleared has been signed for.
create trigger rn_invoices_10_guard_delete before delete on rn_invoices
  for each row when (private.from_page()) execute function private.guard_committed_invoice();
create trigger rn_invoices_10_guard_insert before insert on rn_invoices
  for each row when (private.from_page()) execute function private.guard_new_invoice();
create trigger rn_invoices_10_guard_update before update on rn_invoices
  for each row when (private.from_page()) execute function private.guard_invoice();
create trigger rn_invoices_20_stamp before insert or update on rn_invoices for each row execute function private.stamp_invoice();
create trigger rn_invoices_25_van before update on rn_invoices for each row
  when (old.status = 'draft' and new.status = 'issued') execute function private.take_turns();

-- A turned-in sheet keeps what it has counted as sold, whatever becomes of the paper.
create trigger rn_invoices_26_sold before update on rn_invoices for each row
  when (old.delivered_at is not null and old.status <> 'void' and (new.status = 'void' or (new.signed_at is null) <> (old.signed_at is null)))
  execute function private.keep_sold();
create trigger rn_invoices_30_release before delete on rn_invoices for each row execute function private.release_invoice();
create trigger rn_invoices_30_totals after insert on rn_invoices for each row execute function private.open_totals();

-- Trigger for the heads of such lines, named by its arguments: a call or document that is put right to another store takes its lines along.
create trigger rn_invoices_40_lines after update of account_id on rn_invoices for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_invoice_lines', 'invoice_id');

-- Goods leave as they are handed over: the rep's from his van, a driver's from the building. Only where there is no such place do special orders come
-- from where they lie. A credit memo's quantities are negative, so its goods come back onto the van. What the manufacturer bills counts where that
-- place has it on its books.
-- A driver takes nothing off a van that a count has missed there since it came in: that has been in the building all the time.
create trigger rn_invoices_40_stock after update on rn_invoices for each row
  when (old.status <> new.status) execute function private.move_stock();

-- A delivery that isn't made puts back what was pulled for it, and one that a store has taken some of the rest. The ledger has that there still, unless
-- somebody has counted without it meanwhile.
create trigger rn_invoices_41_back after update on rn_invoices for each row
  when (old.status = 'ordered' and old.delivered_at is null and old.pulled_at is not null and (new.pulled_at is null or new.status in ('void', 'signed')))
  execute function private.bring_delivery_back();
create trigger rn_invoices_41_totals after update of account_id on rn_invoices for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_invoice_totals', 'invoice_id');
create trigger rn_invoices_42_totals after update on rn_invoices for each row
  when (old.week_ending is distinct from new.week_ending) execute function private.file_totals();
create trigger rn_invoices_45_tally after insert or update or delete on rn_invoices for each row execute function private.tally_invoice();

-- A machine sold is the store's own from the handover on: one row per unit, written once however often the document is signed.
create trigger rn_invoices_50_machines after update on rn_invoices for each row
  when (old.status <> new.status) execute function private.hand_over_machines();
create trigger rn_invoices_55_specials after update on rn_invoices for each row
  when (old.status <> 'void' and new.status = 'void') execute function private.release_special_orders();

-- With its paper the goods are another's to hand over.
create trigger rn_invoices_56_specials after update on rn_invoices for each row
  when (old.status = 'draft' and new.status = 'ordered') execute function private.release_special_orders();

-- Without any paper left a stop where nothing was sold is over again, and every other call is still to be worked.
create trigger rn_invoices_60_settle after insert or update or delete on rn_invoices for each row execute function private.settle_visit();
create trigger rn_invoices_70_purchase_delete after delete on rn_invoices for each row
  when (private.is_purchase(old)) execute function private.purchase_moved();
create trigger rn_invoices_70_purchase_insert after insert on rn_invoices for each row
  when (private.is_purchase(new)) execute function private.purchase_moved();
create trigger rn_invoices_70_purchase_update after update on rn_invoices for each row
  when ((private.is_purchase(old) or private.is_purchase(new))
    and (private.is_purchase(old), old.account_id, old.doc_date, old.is_test)
      is distinct from (private.is_purchase(new), new.account_id, new.doc_date, new.is_test))
  execute function private.purchase_moved();
