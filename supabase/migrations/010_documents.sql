-- The paper of a call: invoices, OEM slips and credit memos.
-- A document is inked once it has a signature, or its printed copy came back signed. That alone doesn't change its status: Submit does.
set local check_function_bodies = off;

create table rn_invoices (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  territory_id uuid,
  visit_id uuid references rn_visits on delete set null,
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
  rides_on uuid references rn_stock_docs on delete set null,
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
  unique (distributor_id, document_no)
);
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

alter table rn_stock_moves add foreign key (invoice_id) references rn_invoices on delete set null;

-- Signatures that were cleared, from documents and from the agreements and receipts of machines. `image`: a hash of the drawing (`private.drawn`), or
-- null if a printed copy was signed. `given_for`: a hash of what was signed.
create table private.cleared_ink (
  paper_id uuid not null,
  image text,
  signed_at timestamptz,
  given_for text not null
);
create index on private.cleared_ink (paper_id);

-- The points of a signature, unpacked from the PNG that the application's own pad makes. Signatures are compared by their points (`private.drawn`),
-- because the same drawing can be packed into different files. The pad packs them with DEFLATE's fixed codes, and shortens only runs of the same
-- byte. Null for an image that was made in any other way.
create function private.points(image text) returns bytea language plpgsql immutable strict as $$
declare
  file constant bytea := case when image ~ '^data:image/png;base64,([A-Za-z0-9+/]{4})+([A-Za-z0-9+/]{2}==|[A-Za-z0-9+/]{3}=)?$'
    then decode(substr(image, 23), 'base64') else '' end;
  -- How the pad's files begin: with the size of the image, its shades, and the length of its packed points.
  head constant bytea := '\x89504e470d0a1a0a0000000d49484452000004100000012c0203000000078ba8120000000c504c5445111111111111111111111111966102760000000474524e530055aaffa00e312f' || int4send(length(file) - 97);
  repeats constant integer[] := '{3,4,5,6,7,8,9,10,11,13,15,17,19,23,27,31,35,43,51,59,67,83,99,115,131,163,195,227,258}';
  points bytea := '';
  byte text;
  code integer;
  times integer;
  more integer;
  -- The place in the file that is read next, in bits.
  at integer := 83 * 8 + 3;
begin
  if length(file) < 120 or substr(file, 1, 77) <> head or get_byte(file, 83) & 7 <> 3 then return null; end if;
  while at < (length(file) - 20) * 8 and length(points) <= 261 * 300 loop
    code := get_bit(file, at) * 64 + get_bit(file, at + 1) * 32 + get_bit(file, at + 2) * 16 + get_bit(file, at + 3) * 8
      + get_bit(file, at + 4) * 4 + get_bit(file, at + 5) * 2 + get_bit(file, at + 6);
    at := at + 7;
    exit when code = 0;
    if code >= 24 then
      code := code * 2 + get_bit(file, at);
      at := at + 1;
      if code not between 192 and 197 then
        if code > 197 then
          code := code * 2 + get_bit(file, at) - 208;
          at := at + 1;
        end if;
        byte := lpad(to_hex(code - 48), 2, '0');
        points := points || decode(byte, 'hex');
        continue;
      end if;
      code := code - 168;
    end if;
    times := repeats[code];
    more := case when code between 9 and 28 then (code - 5) / 4 else 0 end;
    for bit in 0 .. more - 1 loop times := times + (get_bit(file, at + bit) << bit); end loop;
    at := at + more + 5;
    -- The pad repeats only the byte before. If anything further back is repeated, something else has made the image.
    if byte is null or get_bit(file, at - 5) + get_bit(file, at - 4) + get_bit(file, at - 3) + get_bit(file, at - 2) + get_bit(file, at - 1) > 0 then
      return null;
    end if;
    points := points || decode(repeat(byte, times), 'hex');
  end loop;
  return case when code = 0 and (at + 7) / 8 + 20 = length(file) and length(points) = 261 * 300
    and not exists (select from generate_series(0, 299) line where get_byte(points, line * 261) <> 0) then points end;
end $$;

-- A hash of a signature: of its points or, if the application's own pad hasn't made the image, of the whole image.
create function private.drawn(image text) returns text language plpgsql immutable strict as $$
begin
  return md5(coalesce(private.points(image), convert_to(image, 'UTF8')));
end $$;

create function private.clear_ink(paper uuid, image text, signed_at timestamptz, given_for text) returns void
language sql security definer set search_path = public, pg_temp as $$
  insert into private.cleared_ink values (paper, private.drawn(image), signed_at, given_for) $$;

-- Whether a signature was given for something else: it was cleared from this paper, and what is signed now (`signs_for`) isn't what was signed then.
-- A drawing is known by its points, and a signature on a printed copy (`drawn` is null) by its time. An image that the pad hasn't made may show any
-- of the cleared drawings, so it counts as one of them.
create function private.is_borrowed_ink(paper uuid, drawn text, signed timestamptz, signs_for text) returns boolean
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.cleared_ink
    where paper_id = paper and given_for <> signs_for and case when drawn is null then image is null and signed_at = signed
      else image is not null and (private.points(drawn) is null or image = private.drawn(drawn)) end);
end $$;

-- Whether a signature that a device still holds (`ink`) was on the document already, and has been cleared there since.
create function private.was_cleared(paper uuid, ink jsonb) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (
    select from private.cleared_ink
    where paper_id = paper and signed_at = (ink ->> 'signed_at')::timestamptz and image is not distinct from private.drawn(ink ->> 'signature'));
end $$;

-- Whether the login is a warehouse manager's or a driver's, and may pull or deliver. Such a login has no stores of its own. It reaches all documents
-- that were sent to the warehouse.
create function private.makes_deliveries() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return private.my_role() in ('warehouse_manager', 'driver') and (private.may('deliver') or private.may('pull_orders'));
end $$;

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

-- What a page may write

-- The seal of a territory's van. Each day, pages get one for every territory that their login works. Paper that was made without signal brings it
-- along, as proof that its goods came off that van: only the database can make a seal.
create function private.van_seal(territory uuid, day text) returns text language sql stable as $$
  select concat_ws(' ', territory, day, private.sealed(concat_ws(' ', 'van', territory, day))) $$;

create view rn_van_seals with (security_invoker = true) as
select id as territory_id, private.van_seal(id, private.today(distributor_id)::text) as seal
from territories where id = any ((select private.worked_territories())::uuid[]);

-- The territory whose van a seal is of, for as long as work may wait on a device.
create function private.van_named(seal text) returns uuid language plpgsql stable as $$
declare
  day constant text := split_part(seal, ' ', 2);
begin
  return (
    select id from territories
    where id::text = split_part(seal, ' ', 1) and seal = private.van_seal(id, day) and day >= (private.today(distributor_id) - 60)::text);
end $$;

-- The territory whose van gives the goods of a document. Paper that was made without signal has brought the seal of a van (`fieldhand.van`): the
-- goods came off that one, whoever sends the paper, and whatever territory its store is in by then. Otherwise it's `asked`, or the store's own
-- territory if the login doesn't reach that one.
create function private.giving_territory(asked uuid, store uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (
    select coalesce(nullif(current_setting('fieldhand.van', true), '')::uuid,
      case when asked is null or asked = any (private.worked_territories()) then asked else territory_id end)
    from accounts where id = store);
end $$;

create function private.check_call(call uuid, store uuid) returns void language plpgsql as $$
declare
  visit record;
begin
  if call is null then return; end if;
  select source, account_id into visit from rn_visits where id = call;
  perform private.check(found, 'The visit of this document has not been saved yet.');
  perform private.check(visit.source <> 'import', 'This visit was imported and invoiced at the time. No document can be raised on it.');
  perform private.check(visit.account_id = store, 'That visit belongs to another store.');
end $$;

-- Guards new documents that pages write. They begin as drafts, or go to the warehouse at once (`ordered`), which a credit memo can't. Signatures and
-- whatever else comes later are left out here, even if the page sends them: they are written as changes (`private.guard_invoice`).
create function private.guard_new_invoice() returns trigger language plpgsql as $$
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
create trigger rn_invoices_10_guard_insert before insert on rn_invoices
  for each row when (private.from_page()) execute function private.guard_new_invoice();

-- What a signature is given for: the addressee, and the lines with their prices.
create function private.signed_for(document rn_invoices) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return md5(jsonb_build_array(
    document.account_id, document.kind, document.customer_no, document.tax_amount,
    document.bill_to_name, document.bill_to_address, document.bill_to_city, document.bill_to_state, document.bill_to_postal_code,
    document.ship_to_name, document.ship_to_address, document.ship_to_city, document.ship_to_state, document.ship_to_postal_code,
    (select jsonb_agg(l order by l) from (
      select jsonb_build_array(part_no, description, qty, unit, unit_price, unit_incentive) as l
      from rn_invoice_lines where invoice_id = document.id) lines))::text);
end $$;

-- The mark of a document as it is now. When somebody signs, the page sends the mark of what it has shown. If the two differ, the document has changed
-- since, and isn't signed. The mark is sealed, because drivers sign for prices that they may not read, and could find them out from a plain hash.
create function private.mark(document rn_invoices) returns text
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.sealed(
    concat_ws(' ', private.signed_for(document), document.status, extract(epoch from document.signed_at), document.signature_clears));
end $$;

-- Whether the lines of a document are still as somebody has `seen` them, by part and quantity.
create function private.lines_stand(document uuid, seen jsonb) returns boolean
language sql security definer set search_path = public, pg_temp as $$
  with stands as (
    select id, part_no, qty from rn_invoice_lines where invoice_id = document
  ), shown as (
    select id, part_no, qty from jsonb_to_recordset(seen) s (id uuid, part_no text, qty numeric(12,3))
  )
  select not exists ((table stands except table shown) union all (table shown except table stands)) $$;

-- The last week that a territory has turned in. Turning it in has closed the weeks before it, too.
create function private.closed_until(territory uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return (select max(week_ending) from rn_week_checkins where territory_id = territory and submitted_at is not null);
end $$;

-- The last week that is closed for a store: its territory has turned it in, or a territory that the store has left had done so by then.
create function private.closed_for(store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return greatest(private.closed_until((select territory_id from accounts where id = store)), private.left_behind(store));
end $$;

-- The week under which something of a store is filed, such as a sale or a payment: the given week or, if that is turned in already, the next open
-- one. Otherwise it would stand on no check-in sheet. A week that ends up to three days after a turned-in one counts as turned in, too, because the
-- distributor may have changed the weekday on which weeks end.
create function private.open_week(week date, store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  closed constant date := private.closed_for(store);
begin
  return case when week <= closed + 3 then private.pay_week(closed + 7, (select distributor_id from accounts where id = store)) else week end;
end $$;

-- Whether a change of a delivery is one that drivers and warehouse people may make: they pull it, have it signed, and complete it. `was` and
-- `wanted`: the document before and after the change.
create function private.only_delivers(was rn_invoices, wanted rn_invoices) returns boolean language plpgsql as $$
begin
  if private.may('deliver') then
    was.customer_po := wanted.customer_po; was.printed_at := wanted.printed_at;
    if wanted.signature is not null or wanted.signed_on_paper then
      was.signature := wanted.signature; was.signed_on_paper := wanted.signed_on_paper; was.signed_at := wanted.signed_at;
      was.received_by := wanted.received_by; was.paid_by := wanted.paid_by; was.ink_id := wanted.ink_id;
    end if;
    if wanted.status = 'signed' then
      was.status := wanted.status; was.delivered_at := wanted.delivered_at; was.delivered_by := wanted.delivered_by;
      was.doc_date := wanted.doc_date; was.week_ending := wanted.week_ending;
    end if;
  end if;
  if private.may('pull_orders') then
    was.pulled_by := wanted.pulled_by; was.pulled_lines := wanted.pulled_lines;
    was.warehouse_confirmed_at := wanted.warehouse_confirmed_at; was.rides_on := wanted.rides_on;
  end if;
  return was is not distinct from wanted;
end $$;

create function private.guard_invoice() returns trigger language plpgsql as $$
declare
  frozen constant text := 'This document has been submitted, so its store, addresses and dates can no longer change.';
  was_inked constant boolean := old.signature is not null or old.signed_on_paper;
  inked constant boolean := new.signature is not null or new.signed_on_paper;
  -- The document with all that this update may change. What no line below names is frozen with the ink, and once the paper is submitted.
  allowed rn_invoices := old;
begin
  -- Kept without a word: what the database alone writes, clocks that come without their status, and a handover that has happened.
  new.id := old.id; new.document_no := old.document_no; new.salesperson := old.salesperson; new.is_test := old.is_test;
  new.again := old.again; new.created_at := old.created_at; new.sent_at := old.sent_at; new.pulled_at := old.pulled_at;
  new.signature_cleared_at := old.signature_cleared_at; new.signature_cleared_by := old.signature_cleared_by;
  new.signature_clears := old.signature_clears;
  new.claim_week := old.claim_week; new.off_week := old.off_week;
  -- Without a week it would be on no sheet.
  new.week_ending := coalesce(new.week_ending, old.week_ending);
  if (new.doc_date, new.week_ending) is distinct from (old.doc_date, old.week_ending) then
    perform private.check_year(greatest(new.doc_date, new.week_ending), old.distributor_id);
  end if;
  if new.status <> 'ordered' or old.status = 'ordered' then new.ordered_at := old.ordered_at; end if;
  if new.status <> 'void' or old.status = 'void' then new.voided_at := old.voided_at; end if;
  if old.delivered_at is not null then
    new.doc_date := old.doc_date; new.week_ending := old.week_ending;
  elsif new.status = 'signed' then
    -- A delivery booked for a later week stays there, and one without a week gets none.
    new.week_ending := case when old.week_ending is not null then private.open_week(
      greatest(old.week_ending, new.week_ending, private.pay_week(new.doc_date, old.distributor_id)), old.account_id) end;
  end if;
  if old.delivered_at is not null or new.status <> 'signed' or old.status = 'signed' then
    new.delivered_at := old.delivered_at; new.delivered_by := old.delivered_by;
  end if;
  if was_inked and not inked then new.received_by := old.received_by; new.paid_by := old.paid_by; end if;
  if new.unread_by is not null then new.unread_by := old.unread_by; end if;
  if new.billed_twice <> old.billed_twice and (new.billed_twice or not private.is_admin()) then new.billed_twice := old.billed_twice; end if;
  new.pulled_lines := case
    when new.pulled_by is not distinct from old.pulled_by then old.pulled_lines when new.pulled_by is not null then new.pulled_lines end;

  -- The pull sheet counts the rows that come back, so a pull that may not be, or one of other figures than stand there, is no error.
  if new.pulled_by is distinct from old.pulled_by then
    if old.status <> 'ordered' or not private.may('pull_orders') then return null; end if;
    perform private.check(new.pulled_by is null or new.pulled_by = auth.uid(), 'This can only be recorded under your own login.');
    if new.pulled_lines is not null and not private.lines_stand(old.id, new.pulled_lines) then return null; end if;
  end if;

  -- Goods and money go by these. The row was found before its store and this login were held.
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
  allowed.status := new.status;
  allowed.ordered_at := new.ordered_at; allowed.voided_at := new.voided_at;
  allowed.delivered_at := new.delivered_at; allowed.delivered_by := new.delivered_by;

  if (new.signature, new.signed_on_paper, new.signed_at, new.received_by, new.paid_by, new.ink_id)
     is distinct from (old.signature, old.signed_on_paper, old.signed_at, old.received_by, old.paid_by, old.ink_id) then
    perform private.check('void' not in (old.status, new.status), 'A void document is never changed back.');
    perform private.check(not (was_inked and inked), 'This document is already signed. Clear the signature first, then sign again.');
    if inked then
      perform private.check(not private.is_borrowed_ink(new.id, new.signature, new.signed_at, private.signed_for(new)),
        'This signature was given for other lines. It has to be signed again.');
    end if;
    allowed.signature := new.signature; allowed.signed_on_paper := new.signed_on_paper; allowed.signed_at := new.signed_at;
    allowed.received_by := new.received_by; allowed.paid_by := new.paid_by; allowed.ink_id := new.ink_id;
  end if;

  allowed.customer_po := new.customer_po; allowed.notes := new.notes; allowed.unread_by := new.unread_by;
  allowed.billed_twice := new.billed_twice;
  allowed.printed_at := new.printed_at; allowed.spiff_paid_outside_at := new.spiff_paid_outside_at;
  if new.customer_po is distinct from old.customer_po and was_inked and old.delivered_at is not null and old.status <> 'void' then
    perform private.check(private.is_admin()
      or coalesce((select rep_po_after_close from rn_distributor_settings where distributor_id = old.distributor_id), true),
      'This document is closed. Only a distributor admin can change its PO.');
  end if;

  if old.status = 'draft' or new.status = 'signed' and old.status <> 'signed' then
    allowed.doc_date := new.doc_date; allowed.week_ending := new.week_ending;
  end if;
  if old.status = 'ordered' then
    allowed.pulled_by := new.pulled_by; allowed.pulled_lines := new.pulled_lines;
    if (new.warehouse_confirmed_at, new.rides_on) is distinct from (old.warehouse_confirmed_at, old.rides_on) then
      perform private.check(private.may('pull_orders'), 'Your login may not change this on a delivery.');
      allowed.warehouse_confirmed_at := new.warehouse_confirmed_at; allowed.rides_on := new.rides_on;
    end if;
  end if;
  if not was_inked and old.status in ('draft', 'ordered', 'issued') and old.delivered_at is null then allowed.tax_amount := new.tax_amount; end if;

  if old.status = 'draft' then
    -- Put right to another store, it leaves the call behind.
    if new.account_id <> old.account_id and new.visit_id = old.visit_id then new.visit_id := null; end if;
    if new.visit_id is distinct from old.visit_id then perform private.check_call(new.visit_id, new.account_id); end if;
    -- Calls are merged, whoever has signed for what.
    allowed.visit_id := coalesce(new.visit_id, old.visit_id);
    if not was_inked then
      if (new.territory_id, new.account_id) is distinct from (old.territory_id, old.account_id) then
        new.territory_id := private.giving_territory(new.territory_id, new.account_id);
      end if;
      allowed := new;
      allowed.warehouse_confirmed_at := old.warehouse_confirmed_at; allowed.rides_on := old.rides_on;
    end if;
  end if;
  perform private.check(allowed is not distinct from new, frozen);

  -- The goods are given where the store signs for them, or stands when unsigned paper is issued: its former rep's van is not emptied. Paper
  -- that was signed before it came here, without signal, names the van itself.
  if old.status = 'draft' and (inked and not was_inked or not inked and new.status = 'issued') then
    new.territory_id := private.giving_territory(
      case when new.signed_at < old.created_at then old.territory_id else (select territory_id from accounts where id = new.account_id) end,
      new.account_id);
  end if;
  return new;
end $$;
create trigger rn_invoices_10_guard_update before update on rn_invoices
  for each row when (private.from_page()) execute function private.guard_invoice();

-- People can only delete drafts, void documents, and orders without lines. Such an order is left over when making paper has failed half way. If its
-- signature was cleared, it had been signed for, and stays.
create function private.guard_committed_invoice() returns trigger language plpgsql as $$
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
create trigger rn_invoices_10_guard_delete before delete on rn_invoices
  for each row when (private.from_page()) execute function private.guard_committed_invoice();

-- What the database writes itself: number, salesperson, clocks, and the clearing of the ink

-- The salesperson on a document: the name that is set for its territory or, without one, somebody's login name. That is the person who raised the
-- document, if they hold the territory, or if the distributor has set `salesperson_from` to 'creator'. Else it's somebody whose home the territory
-- is, else somebody who covers it, and without any of these the person who raised the document after all.
create function private.salesperson(document rn_invoices) returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select salesperson from rn_territory_settings where territory_id = document.territory_id and salesperson ~ '\S'), (
    select split_part(p.email, '@', 1)
    from profiles p
    left join rn_distributor_settings s on s.distributor_id = p.distributor_id,
    lateral (select p.id = coalesce(document.raised_by, auth.uid()) as raised,
                    p.role in ('fieldhand', 'sales_manager', 'distributor_admin', 'super_admin', 'admin') and p.retired_at is null as works) w,
    lateral (select w.works and p.territory_id = document.territory_id as home,
                    w.works and exists (select from role_assignments a
                      where a.person_id = p.id and a.role = p.role and a.scope_kind = 'territory' and a.scope_id = document.territory_id
                        and private.today(p.distributor_id) between a.starts_on and coalesce(a.ends_on, 'infinity')) as covers) h
    where p.distributor_id = document.distributor_id and (w.raised or h.home or h.covers)
    order by case when w.raised and (s.salesperson_from = 'creator' or h.home or h.covers) then 1 when h.home then 2 when h.covers then 3 else 4 end,
             array_position(array['fieldhand', 'sales_manager'], p.role), p.name
    limit 1));
end $$;

-- Waits until nobody else is numbering a document of the distributor. The numbers have no gaps, so a document gets its own only once the transaction
-- before has ended. People get this lock in the order in which they have asked. The lock of a row would go to whoever happens to ask when it is free.
create function private.await_number(distributor uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('number ' || distributor, 0)) $$;

create function private.next_number(distributor uuid) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  number text;
begin
  update rn_distributor_settings set last_document = last_document + 1 where distributor_id = distributor
    returning document_prefix || '-' || lpad(last_document::text, greatest(6, length(last_document::text)), '0') into number;
  return number;
end $$;

-- Trigger for documents: gives a new one its number, and notes when a document was signed, sent to the warehouse, handed over or voided.
create function private.stamp_invoice() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  inked constant boolean := new.signature is not null or new.signed_on_paper;
begin
  if tg_op = 'INSERT' then
    if current_setting('fieldhand.numbers', true) = 'last' then
      -- The document has its id here until `private.number_paper` gives it a number, at the end of the request.
      new.document_no := new.id;
    else
      -- The call is locked before the number, as in `rn_paper_raise`. In another order, two requests could wait for each other.
      perform from rn_visits where id = new.visit_id for no key update;
      perform private.await_number(new.distributor_id);
      -- While this was waiting, the same document may have been saved by an earlier try. It's then refused by its primary key, and no number is spent
      -- on it.
      perform from rn_invoices where id = new.id for key share;
      if found then return new; end if;
      new.document_no := private.next_number(new.distributor_id);
    end if;
    new.is_test := coalesce((select proving_mode from rn_distributor_settings where distributor_id = new.distributor_id), false);
    new.salesperson := private.salesperson(new);
  else
    if new.pulled_by is distinct from old.pulled_by then new.pulled_at := case when new.pulled_by is not null then now() end; end if;
    if not inked and (old.signature is not null or old.signed_on_paper) then
      perform private.clear_ink(old.id, old.signature, old.signed_at, private.signed_for(old));
      new.signature_cleared_at := now(); new.signature_cleared_by := auth.uid(); new.signature_clears := old.signature_clears + 1;
      if new.status = 'signed' then new.status := case when new.ordered_at is null then 'issued' else 'ordered' end; end if;
    end if;
  end if;

  new.signed_at := case when inked then coalesce(new.signed_at, now()) end;
  new.ink_id := case when inked then new.ink_id end;
  if new.status is distinct from old.status then
    if new.status = 'ordered' then new.ordered_at := coalesce(new.ordered_at, now()); end if;
    if new.status = 'void' then new.voided_at := coalesce(new.voided_at, now()); end if;
    if new.status = 'signed' then
      new.delivered_at := coalesce(new.delivered_at, now());
      new.delivered_by := coalesce(new.delivered_by, auth.uid());
    end if;
  end if;
  return new;
end $$;
create trigger rn_invoices_20_stamp before insert or update on rn_invoices for each row execute function private.stamp_invoice();

-- A turned-in sheet keeps what it has counted as sold, whatever becomes of the paper. `off_week`: the week whose sheet takes a void document off
-- again. If only the signature was cleared, it is the week that has counted the document, and nothing is taken off.
create function private.keep_sold() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stands constant date := coalesce(old.claim_week, old.week_ending);
begin
  if new.status <> 'void' and new.signed_at is not null then
    -- The document is signed again. If its week was turned in without it meanwhile, a later sheet counts it.
    if old.off_week is null then new.claim_week := nullif(private.open_week(stands, new.account_id), new.week_ending); end if;
    new.off_week := null;
  elsif old.off_week is not null or old.signed_at is not null and private.is_told(stands, old.account_id) then
    new.off_week := case new.status
      when 'void' then private.open_week(private.pay_week(private.today(new.distributor_id), new.distributor_id), new.account_id) else stands end;
  end if;
  return new;
end $$;
create trigger rn_invoices_26_sold before update on rn_invoices for each row
  when (old.delivered_at is not null and old.status <> 'void' and (new.status = 'void' or (new.signed_at is null) <> (old.signed_at is null)))
  execute function private.keep_sold();

-- What a document moves

-- Trigger for a document that is deleted: its special orders go onto another document of its call, or wait again.
create function private.release_invoice() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- Money that was taken on a draft is deleted with it. A payment that had moved there from a void document was booked before, and goes back. A
  -- payment that is older than the draft stays: it was taken on a submitted document that had the same id.
  if old.status = 'draft' then
    delete from rn_payments
    where invoice_id = old.id and distributor_id = old.distributor_id and moved_from is null and created_at >= old.created_at;
    update rn_payments set invoice_id = moved_from, moved_from = null
    where invoice_id = old.id and distributor_id = old.distributor_id and moved_from is not null;
  end if;
  perform private.carry_special_orders(old.id, true);
  return old;
end $$;
create trigger rn_invoices_30_release before delete on rn_invoices for each row execute function private.release_invoice();

-- What a document moves in the stock, line by line. If only the accounting system knows a line's part number, the goods move under the catalog's own
-- number. Otherwise they would have a stock of their own, beside that of the part.
create function private.given_by(place uuid, document uuid) returns table (product_id uuid, part_no text, part text, qty numeric)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  select l.product_id, l.own, l.part, case when l.qty < 0 then l.qty else least(l.qty, greatest(0, l.upto - coalesce((
    select sum(o.qty) from rn_special_orders o left join rn_stock_locations w on w.distributor_id = o.distributor_id and w.kind = 'warehouse' and w.active
    where o.invoice_id = document and coalesce(o.van_id, w.id) <> place and private.part_of(o.product_id, o.part_no, o.distributor_id) = l.part), 0))) end
  from (
    select i.product_id, g.part, i.qty, sum(i.qty) over (partition by g.part order by i.sort, i.id) as upto,
      -- The catalogue is asked only about the few that differ: as a join's condition it would be for every line.
      case when p.part_no <> i.part_no and private.part_of(null, i.part_no, i.distributor_id) <> p.id::text then p.part_no else i.part_no end as own
    from rn_invoice_lines i
    cross join lateral (select private.part_of(i.product_id, i.part_no, i.distributor_id) as part) g
    left join rn_products p on p.id = i.product_id
    where i.invoice_id = document and i.qty <> 0
  ) l;
end $$;

-- Goods leave as they are handed over: the rep's from his van, a driver's from the building, and a special order's from where they lie. A credit
-- memo's quantities are negative, so its goods come back onto the van. What the manufacturer bills counts where that place has it on its books.
create function private.move_stock() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  place uuid;
begin
  if new.status = 'void' then
    insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by)
    select distributor_id, location_id, product_id, part_no, -qty, 'return', invoice_id, auth.uid() from rn_stock_moves where invoice_id = new.id;
    return null;
  end if;
  if (old.status, new.status) not in (('draft', 'issued'), ('ordered', 'signed'))
    -- It may be signed again.
    or exists (select from rn_stock_moves where invoice_id = new.id) then return null; end if;

  select id into place from rn_stock_locations
  where active and case new.status when 'issued' then territory_id = new.territory_id else kind = 'warehouse' and distributor_id = new.distributor_id end;
  -- A rep has sold what was on his van, though a driver may serve the store by the time that the paper is here.
  update rn_special_orders set invoice_id = null, invoiced_at = null
  where new.status = 'issued' and invoice_id = new.id and van_id is distinct from place and place is not null;
  perform private.serve_special_orders(new.id);
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, invoice_id, created_by)
  with moved as (
    select place as lies, product_id, part_no, qty from private.given_by(place, new.id)
    where new.kind <> 'oem' or private.stock_of(place, part, new.distributor_id) is not null
    union all
    select coalesce(o.van_id, w.id), p.id, coalesce(p.part_no, o.part_no), o.qty
    from rn_special_orders o
    left join rn_stock_locations w on w.distributor_id = o.distributor_id and w.kind = 'warehouse' and w.active
    left join rn_products p on p.id::text = private.part_of(o.product_id, o.part_no, o.distributor_id)
    where o.invoice_id = new.id and (place is null or coalesce(o.van_id, w.id) <> place)
  )
  select new.distributor_id, lies, product_id, part_no, -qty, case new.kind when 'credit' then 'return' else 'sale' end, new.id, auth.uid()
  from moved where lies is not null and qty <> 0;
  return null;
end $$;
create trigger rn_invoices_40_stock after update on rn_invoices for each row
  when (old.status <> new.status) execute function private.move_stock();

-- Once a document is signed, the machines that it sells are the store's own: each gets a row in `rn_account_equipment`. If the document is signed
-- again later, no more rows are written. If it is voided, its rows are deleted. Machines that are written off to a throw-away account get none.
create function private.hand_over_machines() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  most numeric;
begin
  if new.status = 'void' then
    delete from rn_account_equipment where invoice_id = new.id;
    return null;
  end if;
  if exists (select from rn_account_settings where account_id = new.account_id and internal_kind is not null) then return null; end if;
  -- A mistyped quantity would keep everybody waiting while millions of machines are written. It is refused before any goods change hands.
  select max(floor(l.qty)) into most
  from rn_invoice_lines l join rn_products p on p.id = l.product_id and p.kind = 'equipment' where l.invoice_id = new.id;
  perform private.check(coalesce(most <= 500, true), most || ' machines on one line? Check the quantity.');
  if new.status = 'signed' and not exists (select from rn_account_equipment where invoice_id = new.id) then
    insert into rn_account_equipment (distributor_id, account_id, part_no, product_id, description, serial_no, placed_on, sold_on, sold_price,
                                      ownership, source, invoice_id)
    select new.distributor_id, new.account_id, l.part_no, l.product_id, l.description, nullif(btrim(l.serials[nth]), ''), new.doc_date, new.doc_date,
           l.unit_price + coalesce(l.unit_incentive, 0), 'owned', 'sale', new.id
    from rn_invoice_lines l
    join rn_products p on p.id = l.product_id and p.kind = 'equipment',
    generate_series(1, floor(l.qty)::integer) nth
    where l.invoice_id = new.id;
  end if;
  return null;
end $$;
create trigger rn_invoices_50_machines after update on rn_invoices for each row
  when (old.status <> new.status) execute function private.hand_over_machines();

-- A special order that is at hand goes to its store on a line of its part: the oldest first, further ones while some of the line's quantity is left.
-- How many of it, the line says as it is handed over. When its line goes, another document of the call that has the part takes it over; without one
-- the order counts as arrived again. So goods are never billed twice, nor ordered again. Paper that has gone out has brought only what had arrived by
-- then, and no more than its line says.
create function private.carry_special_orders(document uuid, going boolean default false) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  d record;
  opened uuid[];
begin
  select distributor_id, account_id, visit_id into d from rn_invoices where id = document;
  if not exists (select from rn_special_orders where account_id = d.account_id
                 and (invoice_id = document or invoice_id is null and status = 'fulfilled' and refused_at is null)) then return; end if;

  with line as (
    select i.id as carrier, i.created_at, p.part, sum(l.qty) as qty,
      case when i.status in ('issued', 'signed') or i.delivered_at is not null then coalesce(i.delivered_at, i.created_at) end as gone_at
    from rn_invoices i
    join rn_invoice_lines l on l.invoice_id = i.id and l.qty > 0
    cross join lateral (select private.part_of(l.product_id, l.part_no, l.distributor_id) as part) p
    where (i.id = document and not going or i.id <> document and i.visit_id = d.visit_id) and i.status <> 'void'
    group by i.id, p.part
  ), waiting as (
    select o.id, o.invoice_id, o.qty, o.fulfilled_at, p.part, coalesce(sum(o.qty) over (
             partition by p.part order by o.invoice_id is null, o.fulfilled_at, o.id rows between unbounded preceding and 1 preceding), 0) as before
    from rn_special_orders o
    cross join lateral (select private.part_of(o.product_id, o.part_no, o.distributor_id) as part) p
    where o.account_id = d.account_id and (o.invoice_id = document or o.invoice_id is null and private.is_at_hand(o))
  ), settled as (
    select w.id, case
      when here.part is not null then case when w.invoice_id = document or w.before < here.qty then document end
      when w.invoice_id = document then (
        select carrier from line l
        where l.part = w.part and (gone_at is null or w.fulfilled_at < gone_at and w.before + w.qty <= l.qty - (
          select coalesce(sum(o.qty), 0) from rn_special_orders o
          where o.invoice_id = carrier and private.part_of(o.product_id, o.part_no, o.distributor_id) = w.part))
        order by created_at, carrier limit 1)
    end as carrier
    from waiting w left join line here on here.carrier = document and here.part = w.part
  )
  update rn_special_orders o set invoice_id = s.carrier, invoiced_at = case when s.carrier is not null then now() end
  from settled s
  where o.id = s.id and o.invoice_id is distinct from s.carrier and (o.invoice_id is null or o.invoice_id = document);

  -- The call that was opened for them would ask for them anew, unless somebody has worked on it since.
  with special_order as (
    select o.invoice_id, o.qty, private.part_of(o.product_id, o.part_no, o.distributor_id) as part
    from rn_special_orders o where o.account_id = d.account_id and o.status = 'fulfilled' and o.refused_at is null
  ), gone as (
    update rn_visit_lines l set ordered = nullif(least(l.ordered, (select coalesce(sum(qty), 0) from special_order where part = p.part and invoice_id is null)), 0)
    from rn_visits v, (select distinct part from special_order where invoice_id = document) p
    where v.id = l.visit_id and v.account_id = d.account_id and v.id is distinct from d.visit_id
      and v.status = 'open' and v.source = 'app' and v.visited_by is null
      and private.part_of(l.product_id, l.part_no, l.distributor_id) = p.part
    returning l.visit_id
  )
  select array_agg(visit_id) into opened from gone;
  delete from rn_visits v
  where id = any (opened) and not exists (select from rn_visit_lines where visit_id = v.id and ordered is not null)
    and not exists (select from rn_invoices where visit_id = v.id);
end $$;

create function private.release_special_orders() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.carry_special_orders(new.id);
  return null;
end $$;
create trigger rn_invoices_55_specials after update on rn_invoices for each row
  when (old.status <> 'void' and new.status = 'void') execute function private.release_special_orders();

-- Brings the status of a call up to date when one of its documents is made, deleted or moved to another call, or changes its own status. A call that
-- has no documents left is complete if it was closed without a sale, and open otherwise.
create function private.settle_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if new.status is not distinct from old.status and new.visit_id is not distinct from old.visit_id then return null; end if;
  perform private.settle_call(id, true) from (select id from rn_visits where id in (old.visit_id, new.visit_id) order by id) v;
  return null;
end $$;
create trigger rn_invoices_60_settle after insert or update or delete on rn_invoices for each row execute function private.settle_visit();
