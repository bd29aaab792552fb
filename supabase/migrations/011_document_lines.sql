-- The lines of documents, what they come to, and the money taken.

-- The lines of documents. Amounts are rounded to the cent, and half a cent goes up, also below zero. Devices round in the same way when they make
-- paper without signal.
create table rn_invoice_lines (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  invoice_id uuid not null references rn_invoices on delete cascade,
  account_id uuid,
  visit_line_id uuid,
  product_id uuid references rn_products on delete set null,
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
  net_amount numeric(12,2) generated always as (floor(qty * unit_price * 100 + 0.5) / 100) stored,
  incentive_amount numeric(12,2) generated always as (floor(qty * coalesce(unit_incentive, 0) * 100 + 0.5) / 100) stored,
  amount numeric(12,2) generated always as (floor(qty * (unit_price + coalesce(unit_incentive, 0)) * 100 + 0.5) / 100) stored,
  -- A line of the call is billed once on a document, whoever writes it there.
  unique (invoice_id, visit_line_id)
);
create index on rn_invoice_lines (invoice_id, sort);

create function private.sees_prices() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.my_role() <> 'driver'
    or (select drivers_see_prices from rn_distributor_settings where distributor_id = private.my_distributor()) is not false;
end $$;

-- The signed documents that a store's login may read. Row rules call this function, because Postgres would expect a subquery to take long, and would
-- prepare for that on every read.
create function private.own_papers() returns setof uuid
language plpgsql stable security definer parallel restricted set search_path = public, pg_temp as $$
begin
  return query select id from rn_invoices where account_id = any (array (select * from private.own_accounts())) and status = 'signed';
end $$;

-- Whether a document was sent to the warehouse. Row rules call this function, because Postgres would expect a subquery to take long, and would
-- prepare for that on every read.
create function private.is_delivery(document uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from rn_invoices where id = document and ordered_at is not null);
end $$;

-- Adds a row rule to a table with the amounts of documents (`rows_of`). People read those of the stores that they reach, and a store's login only
-- those of signed documents. Drivers and warehouse people read those of deliveries, if they may see prices.
create procedure private.read_with_prices(rows_of regclass) language plpgsql as $$
begin
  execute format($rule$
    create policy reads on %s for select using (distributor_id = (select private.my_distributor()) and (
      account_id = (select private.this_store()) or case (select private.reach())
        when 'every store' then true
        when 'stores' then account_id in (select * from private.worked_accounts())
        when 'own stores' then invoice_id in (select * from private.own_papers())
        else (select private.makes_deliveries() and private.sees_prices()) and private.is_delivery(invoice_id) end)) $rule$, rows_of);
end $$;

alter table rn_invoice_lines enable row level security;
call private.read_with_prices('rn_invoice_lines');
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

-- What may still change on the lines of a document:
--   open    everything
--   pulled  somebody else has pulled the goods: notes and serial numbers. The warehouse can also lower quantities
--   issued  the goods have left: notes and serial numbers, even after the signature was cleared
--   closed  nothing
-- The document is locked. So a signature, a pull or an issue waits for the line that is being written, and the line for them.
create function private.state_of_lines(document uuid) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return (
    select case when status in ('signed', 'void') or signature is not null or signed_on_paper or warehouse_confirmed_at is not null then 'closed'
                when status = 'issued' or delivered_at is not null then 'issued' when pulled_by <> auth.uid() then 'pulled' else 'open' end
    from rn_invoices where id = document for share);
end $$;

create function private.guard_invoice_line() returns trigger language plpgsql as $$
declare
  -- By the paper that it stands on, not by the one that an update would put it on.
  state constant text := private.state_of_lines(coalesce(old.invoice_id, new.invoice_id));
  asked constant numeric := coalesce(old.qty_asked, old.qty);
  -- The line without what was changed of its remarks, then of its count: whatever else differs is other goods.
  rest rn_invoice_lines := new;
  remarks boolean := true;
  goods boolean := true;
  counts boolean := true;
begin
  -- As with documents: the key's refusal tells a page that its first try landed.
  if tg_op = 'INSERT' and exists (select from rn_invoice_lines where id = new.id) then return new; end if;
  if tg_op = 'UPDATE' then
    new.invoice_id := old.invoice_id; new.account_id := old.account_id; new.distributor_id := old.distributor_id;
    rest := new;
    rest.net_amount := old.net_amount; rest.incentive_amount := old.incentive_amount; rest.amount := old.amount;
    remarks := (new.note, new.serials) is distinct from (old.note, old.serials);
    rest.note := old.note; rest.serials := old.serials;
    counts := rest is distinct from old;
    rest.qty := old.qty; rest.qty_asked := old.qty_asked; rest.short_note := old.short_note;
    goods := rest is distinct from old;
  end if;

  perform private.check(state is distinct from 'closed' or not (counts or remarks),
    'This document is signed, confirmed or void, so its lines can no longer change.');
  perform private.check(state is distinct from 'issued' or not counts,
    'This document has been issued and its stock has moved. Void it and raise it again to change a line.');
  if counts and state = 'pulled' then
    perform private.check(private.may('pull_orders') and not goods, 'The warehouse has pulled this delivery, so its lines can no longer change.');
  end if;
  if tg_op = 'UPDATE' and not private.works() then
    perform private.check(private.may('pull_orders') and not (goods or remarks), 'Your login may not change this on a delivery.');
  end if;
  if tg_op = 'UPDATE' and counts and (state = 'pulled' or not private.works()) then
    perform private.check(new.qty between 0 and asked and (new.qty_asked is not distinct from old.qty_asked or new.qty_asked = asked),
      'A short pick only goes down.');
  end if;
  return coalesce(new, old);
end $$;
create trigger rn_invoice_lines_10_guard before insert or update or delete on rn_invoice_lines
  for each row when (private.from_page()) execute function private.guard_invoice_line();

create function private.stamp_invoice_line() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.account_id := (select account_id from rn_invoices where id = new.invoice_id);
  return new;
end $$;
create trigger rn_invoice_lines_20_store before insert on rn_invoice_lines for each row execute function private.stamp_invoice_line();

create trigger rn_invoices_40_lines after update of account_id on rn_invoices for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_invoice_lines', 'invoice_id');

-- Trigger that decides anew which special orders a document bills when its lines change (`private.carry_special_orders`).
create function private.carry_on_lines() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if tg_op = 'UPDATE' then
    perform private.carry_special_orders(new.invoice_id);
  else
    perform private.carry_special_orders(invoice_id) from (select distinct invoice_id from written) w;
  end if;
  return null;
end $$;
create trigger rn_invoice_lines_30_specials_insert after insert on rn_invoice_lines referencing new table as written
  for each statement execute function private.carry_on_lines();
create trigger rn_invoice_lines_30_specials_update after update of qty, part_no, product_id on rn_invoice_lines for each row
  when ((old.qty, old.part_no, old.product_id) is distinct from (new.qty, new.part_no, new.product_id)) execute function private.carry_on_lines();
create trigger rn_invoice_lines_30_specials_delete after delete on rn_invoice_lines referencing old table as written
  for each statement execute function private.carry_on_lines();

-- What a line is picked short by never reaches the store, so the call counts what goes out, whoever picks. Paper raised anew, or brought back to what
-- the order asks, goes out whole.
create function private.count_short_pick() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  goes constant numeric := case when new.qty_asked is not null then new.qty end;
begin
  update rn_visit_lines set delivered = goes
  where id = new.visit_line_id and account_id = new.account_id and delivered is distinct from goes;
  return null;
end $$;
create trigger rn_invoice_lines_40_short_insert after insert on rn_invoice_lines for each row execute function private.count_short_pick();
create trigger rn_invoice_lines_40_short_update after update on rn_invoice_lines
  for each row when ((old.qty, old.qty_asked) is distinct from (new.qty, new.qty_asked)) execute function private.count_short_pick();

-- A serial number that is typed or corrected on a document is corrected on the store's machine, too. This happens after the signature was cleared:
-- the machine was handed over when the document was signed first, and signing again writes no other one. If a number that is new on the document
-- stands at another of its machines already, somebody has typed it on the store's record meanwhile, and nothing changes.
create function private.correct_serials() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  for nth in 1 .. coalesce(greatest(cardinality(old.serials), cardinality(new.serials)), 0) loop
    update rn_account_equipment set serial_no = nullif(btrim(new.serials[nth]), '')
    where new.serials[nth] is distinct from old.serials[nth]
      and (new.serials[nth] = any (old.serials) or not exists (
        select from rn_account_equipment
        where invoice_id = new.invoice_id and part_no = new.part_no and serial_no = nullif(btrim(new.serials[nth]), '')))
      and id = (
      select id from rn_account_equipment
      where invoice_id = new.invoice_id and part_no = new.part_no and serial_no is not distinct from nullif(btrim(old.serials[nth]), '')
      limit 1);
  end loop;
  return null;
end $$;
create trigger rn_invoice_lines_50_serials after update on rn_invoice_lines for each row
  when (old.serials is distinct from new.serials) execute function private.correct_serials();

-- What each document comes to. These sums are stored, because reports add up tens of thousands of documents. They have a table of their own, because
-- more people may read a document than its prices.
create table rn_invoice_totals (
  invoice_id uuid primary key references rn_invoices on delete cascade,
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  amount numeric,
  net_amount numeric,
  incentive_amount numeric,
  qty numeric,
  lines integer not null default 0,
  unpriced integer not null default 0,
  -- Copied from the document, so that reports can read the few weeks that they need out of hundreds of thousands of documents.
  week_ending date
);
create index on rn_invoice_totals (distributor_id, week_ending);
alter table rn_invoice_totals enable row level security;
call private.read_with_prices('rn_invoice_totals');

create function private.open_totals() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into rn_invoice_totals (invoice_id, distributor_id, account_id, week_ending)
  values (new.id, new.distributor_id, new.account_id, new.week_ending);
  return null;
end $$;
create trigger rn_invoices_30_totals after insert on rn_invoices for each row execute function private.open_totals();
create trigger rn_invoices_41_totals after update of account_id on rn_invoices for each row
  when (old.account_id <> new.account_id) execute function private.take_lines_along('rn_invoice_totals', 'invoice_id');

create function private.file_totals() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_invoice_totals set week_ending = new.week_ending where invoice_id = new.id;
  return null;
end $$;
create trigger rn_invoices_42_totals after update on rn_invoices for each row
  when (old.week_ending is distinct from new.week_ending) execute function private.file_totals();

-- Adds up the lines of each document that was written to. The rows with the sums are locked first, by a statement of their own. Otherwise a sum could
-- miss lines that somebody else has just written on the same document.
create function private.add_up() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  documents uuid[] := array(select invoice_id from written);
begin
  if tg_op = 'UPDATE' then documents := documents || array(select invoice_id from was); end if;
  perform from rn_invoice_totals where invoice_id = any (documents) order by invoice_id for update;
  update rn_invoice_totals t set (amount, net_amount, incentive_amount, qty, lines, unpriced) = (
    select sum(amount), sum(net_amount), sum(incentive_amount), sum(qty), count(*), count(*) filter (where unit_price is null)
    from rn_invoice_lines where invoice_id = t.invoice_id)
  where invoice_id = any (documents);
  return null;
end $$;
create trigger rn_invoice_lines_31_totals_insert after insert on rn_invoice_lines referencing new table as written
  for each statement execute function private.add_up();
create trigger rn_invoice_lines_31_totals_update after update on rn_invoice_lines referencing old table as was new table as written
  for each statement execute function private.add_up();
create trigger rn_invoice_lines_31_totals_delete after delete on rn_invoice_lines referencing old table as written
  for each statement execute function private.add_up();

-- Documents with their sums. `account_name` and `territory_id` are the store's present ones, and may have been others when the document was made.
create view rn_invoice_summary with (security_invoker = true) as
select i.id, i.distributor_id, i.account_id, coalesce((select a.territory_id from accounts a where a.id = i.account_id), i.territory_id) as territory_id,
  i.visit_id, i.raised_by, i.kind, i.status, i.document_no, i.doc_date, i.week_ending,
  i.customer_no, i.salesperson, i.bill_to_name, i.bill_to_address, i.bill_to_city, i.bill_to_state, i.bill_to_postal_code,
  i.ship_to_name, i.ship_to_address, i.ship_to_city, i.ship_to_state, i.ship_to_postal_code, i.ship_to_ref, i.customer_po, i.notes, i.tax_amount,
  i.signature, i.signed_on_paper, i.signed_at, i.received_by, i.signature_cleared_at, i.signature_cleared_by, i.signature_clears,
  i.ordered_at, i.pulled_by, i.pulled_at, i.warehouse_confirmed_at, i.delivered_at, i.delivered_by, i.printed_at, i.sent_at, i.voided_at,
  i.is_test, i.created_at,
  (select a.name from accounts a where a.id = i.account_id) as account_name,
  case when i.kind <> 'oem' then t.amount end as invoice_total, case when i.kind <> 'oem' then t.amount end as billed_total,
  case when i.kind <> 'oem' then t.net_amount end as cost_total, t.incentive_amount as incentive_total,
  t.qty as units, coalesce(t.lines, 0) as line_count, coalesce(t.unpriced, 0) as unpriced_lines
from rn_invoices i
left join rn_invoice_totals t on t.invoice_id = i.id;

-- Money received, for a document or on account. The payments of a submitted document stay when it's deleted.
create table rn_payments (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null references accounts on delete cascade,
  territory_id uuid,
  invoice_id uuid,
  -- The document that the payment was moved from, because that one is void or deleted.
  moved_from uuid,
  -- The payment that this one takes off again, with an amount below zero: the money was not kept, but the week of that payment was turned in already.
  returns uuid unique,
  method text not null check (method in ('check', 'cash', 'card')),
  amount numeric(12,2) not null check (case when returns is null then amount > 0 else amount < 0 end),
  reference text,
  notes text,
  received_on date not null,
  week_ending date,
  received_by uuid,
  created_at timestamptz not null default clock_timestamp()
);
create index on rn_payments (invoice_id);
create index on rn_payments (account_id);
create index on rn_payments (distributor_id, week_ending, id);

alter table rn_payments enable row level security;
call private.store_workers_write('rn_payments');
create policy admins_remove on rn_payments as restrictive for delete using ((select private.is_admin()));
create policy colleagues on rn_payments as restrictive
  with check (private.check(private.is_colleague(received_by), 'That person does not belong to this distributor.'));

create function private.is_turned_in(payment rn_payments) returns boolean
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return private.is_told(payment.week_ending, payment.account_id);
end $$;

-- Whether a document belongs to a store. The document is locked, so that a payment for it waits if somebody is deleting it, and the other way round.
create function private.is_paper_of(store uuid, document uuid) returns boolean
language sql security definer set search_path = public, pg_temp as $$
  select exists (select from rn_invoices where id = document and account_id = store for key share) $$;

-- Guards new payments that pages write, and decides on which check-in sheet they stand.
create function private.guard_new_payment() returns trigger language plpgsql as $$
begin
  -- A payment that is on file already is left to the primary key, whose error tells the page that its first try was saved.
  if exists (select from rn_payments where id = new.id) then return new; end if;
  perform private.work_store(new.account_id);
  new.moved_from := null;
  new.returns := null;
  new.created_at := clock_timestamp();
  -- The payment goes onto the check-in sheet of the store's present territory, even if the goods came off another territory's van.
  new.territory_id := (select territory_id from accounts where id = new.account_id);
  -- Nobody has been given money on a day to come: the device's clock is fast.
  new.received_on := least(new.received_on, private.today(new.distributor_id));
  perform private.check_year(new.received_on, new.distributor_id);
  perform private.check(new.invoice_id is null or private.is_paper_of(new.account_id, new.invoice_id),
    'This payment names a document that its store does not have.');
  -- A page sends no week as long as it doesn't know which weekday ends the week. A week that hasn't begun can't be right, either.
  if new.week_ending is null or not private.has_begun(new.week_ending, new.distributor_id) then
    new.week_ending := private.pay_week(new.received_on, new.distributor_id);
  end if;
  new.week_ending := private.open_week(new.week_ending, new.account_id);
  return new;
end $$;
create trigger rn_payments_10_guard_insert before insert on rn_payments
  for each row when (private.from_page()) execute function private.guard_new_payment();

-- Money that was taken on paper that is void by now waits for the store's next invoice, until somebody says that it was not kept.
create view rn_waiting_money with (security_invoker = true) as
select p.*, i.document_no from rn_payments p join rn_invoices i on i.id = p.invoice_id
where i.status = 'void' and not exists (select from rn_payments where returns = p.id);

-- Whether a payment stays as it is when its document is signed: it was taken on an earlier document, or its week is turned in and the login isn't an
-- administrator's.
create function private.is_booked(payment rn_payments) returns boolean language plpgsql stable as $$
begin
  return payment.moved_from is not null or private.is_turned_in(payment) and not private.is_admin();
end $$;

-- Decides what people may change on a payment:
--   - It may move from a void document to the one that replaces it, so that the money counts once. If a draft is deleted because another document of
--     its call was voided, the draft's payment moves to the void document, and waits there.
--   - The amount, the way to pay, the reference and the notes may change while the document is a draft, or after its signature was cleared, until the
--     goods are handed over. The person who changes them is then named as the one who has received the money. Once the payment stands on a turned-in
--     check-in sheet, only an admin may change them.
--   - A payment that is sent again as it is changes nothing, and is accepted.
create function private.guard_payment() returns trigger language plpgsql as $$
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
create trigger rn_payments_10_guard_update before update on rn_payments
  for each row when (private.from_page()) execute function private.guard_payment();

-- What stands at the head of printed paper, for everybody who prints it.
create view rn_letterhead with (security_invoker = true) as
select d.id as distributor_id, d.name, s.legal_name, s.address, s.city, s.state, s.postal_code, s.phone, s.supplier_no, s.logo_data,
       s.invoice_template, s.signatory_name, s.signatory_title
from distributors d
left join rn_distributor_settings s on s.distributor_id = d.id
where d.id = (select private.my_distributor()) and not (select private.is_store());
