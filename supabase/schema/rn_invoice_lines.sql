-- The lines of documents. Amounts are rounded to the cent, and half a cent goes up, also below zero. Devices round in the same way when they make
-- paper without signal.
create table rn_invoice_lines (
  id uuid not null default gen_random_uuid() primary key,
  distributor_id uuid not null references distributors,
  invoice_id uuid not null references rn_invoices on delete cascade,
  account_id uuid,
  visit_line_id uuid,
  product_id uuid,
  part_no text not null,
  description text,
  oem boolean not null default false,
  qty numeric(12,3) not null,
  unit text not null default 'EACH',
  unit_price numeric(12,2),
  unit_incentive numeric(12,2),
  note text,
  sort integer not null default 0,
  serials text[],
  qty_asked numeric(12,3),
  short_note text,
  net_amount numeric(12,2) generated always as ((floor(qty * unit_price * 100 + 0.5) / 100)) stored,
  incentive_amount numeric(12,2) generated always as ((floor(qty * coalesce(unit_incentive, 0) * 100 + 0.5) / 100)) stored,
  amount numeric(12,2) generated always as ((floor(qty * (unit_price + coalesce(unit_incentive, 0)) * 100 + 0.5) / 100)) stored,
  -- How many of the units that the store doesn't get (`qty_asked` less `qty`) had been pulled for it, and come back to the warehouse. The others have
  -- never left it.
  qty_back numeric(12,3),
  -- A line of the call is billed once on a document, whoever writes it there.
  unique (invoice_id, visit_line_id),
  foreign key (distributor_id, product_id) references rn_products(distributor_id, id) on delete set null (product_id)
);
call private.guard_figures('rn_invoice_lines');
alter table rn_invoice_lines enable row level security;

create policy reads on rn_invoice_lines for select using (distributor_id = (select private.my_distributor()) and (
      account_id = (select private.this_store()) or case (select private.reach())
        when 'every store' then true
        when 'stores' then account_id in (select * from private.worked_accounts())
        when 'own stores' then invoice_id in (select * from private.own_papers())
        else (select private.makes_deliveries() and private.sees_prices()) and private.is_delivery(invoice_id) end));
create policy adds on rn_invoice_lines for insert with check (private.check(
  distributor_id = (select private.my_distributor())
  and (account_id = (select private.this_store()) or account_id in (select * from private.worked_accounts())),
  'That store is outside your reach.'));
create policy changes on rn_invoice_lines for update using (distributor_id = (select private.my_distributor()) and (
  account_id = (select private.this_store()) or case (select private.reach())
    when 'every store' then true
    when 'stores' then account_id in (select * from private.worked_accounts())
    else (select private.makes_deliveries() and private.sees_prices()) and private.is_delivery(invoice_id) end));
create policy removes on rn_invoice_lines for delete using (
  distributor_id = (select private.my_distributor()) and account_id in (select * from private.worked_accounts()));

create index on rn_invoice_lines (invoice_id, sort);

create or replace trigger rn_invoice_lines_05_id before update of id on rn_invoice_lines for each row when (new.id <> old.id) execute function private.keep_id();

-- Guards what pages write to the lines of documents. What can still change there depends on the document (`private.state_of_lines`). Drivers and
-- warehouse people can only enter how much of a line they had, which is at most what was ordered.
create trigger rn_invoice_lines_10_guard before insert or update or delete on rn_invoice_lines
  for each row when (private.from_page()) execute function private.guard_invoice_line();

-- Trigger for `qty_back`, the units of a line that were pulled and come back to the warehouse. No more can come back than the line is short by, so
-- none do once the line goes out in full again.
create trigger rn_invoice_lines_20_back before insert or update on rn_invoice_lines for each row
  when (new.qty_back is not null) execute function private.keep_back();
create trigger rn_invoice_lines_20_store before insert on rn_invoice_lines for each row execute function private.stamp_invoice_line();

-- Trigger that decides anew which special orders a document bills when its lines change (`private.carry_special_orders`).
create trigger rn_invoice_lines_30_specials_update after update of qty, part_no, product_id on rn_invoice_lines for each row
  when ((old.qty, old.part_no, old.product_id) is distinct from (new.qty, new.part_no, new.product_id)) execute function private.carry_on_lines();

-- Trigger that counts again what a store got when a line of its document was picked short, because the missing goods never reach it. For all
-- other lines, `private.settle_call` does that.
create trigger rn_invoice_lines_40_short_insert after insert on rn_invoice_lines
  for each row when (new.qty_asked is not null) execute function private.count_short_pick();
create trigger rn_invoice_lines_40_short_update after update on rn_invoice_lines
  for each row when (coalesce(old.qty_asked, new.qty_asked) is not null and (old.qty, old.qty_asked) is distinct from (new.qty, new.qty_asked))
  execute function private.count_short_pick();

-- A serial number that is typed or corrected on a document is corrected on the store's machine, too. This happens after the signature was cleared:
-- the machine was handed over when the document was signed first, and signing again writes no other one. If a number that is new on the document
-- stands at another of its machines already, somebody has typed it on the store's record meanwhile, and nothing changes.
create trigger rn_invoice_lines_50_serials after update on rn_invoice_lines for each row
  when (old.serials is distinct from new.serials) execute function private.correct_serials();
create trigger rn_invoice_lines_30_specials_delete after delete on rn_invoice_lines referencing old table as written
  for each statement execute function private.carry_on_lines();
create trigger rn_invoice_lines_30_specials_insert after insert on rn_invoice_lines referencing new table as written
  for each statement execute function private.carry_on_lines();

-- Adds up the lines of each document that was written to. The rows with the sums are locked first, by a statement of their own. Otherwise a sum could
-- miss lines that somebody else has just written on the same document.
create trigger rn_invoice_lines_31_totals_delete after delete on rn_invoice_lines referencing old table as written
  for each statement execute function private.add_up();
create trigger rn_invoice_lines_31_totals_insert after insert on rn_invoice_lines referencing new table as written
  for each statement execute function private.add_up();
create trigger rn_invoice_lines_31_totals_update after update on rn_invoice_lines referencing old table as was new table as written
  for each statement execute function private.add_up();
