-- The machines at the stores, lent to them or their own, and the paper for them: loan agreements and receipts. All of these outlive their store, so
-- their `account_id` is no foreign key.

-- The loan agreement's wording, a row for every wording that a state ever had.
create table rn_equipment_terms (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  jurisdiction text not null check (jurisdiction ~ '\S'),
  code text,
  title text not null,
  body text not null,
  active boolean not null default true,
  updated_at timestamptz not null default now()
);
create unique index on rn_equipment_terms (distributor_id, jurisdiction) where active;

alter table rn_equipment_terms enable row level security;
create policy reads on rn_equipment_terms for select
  using ((select private.works()) and distributor_id = (select private.my_distributor()));
call private.admins_write('rn_equipment_terms', 'Only a distributor admin sets the wording of the loan agreement.');

create function private.tidy_jurisdiction() returns trigger language plpgsql as $$
begin
  new.jurisdiction := upper(btrim(new.jurisdiction));
  return new;
end $$;
create trigger rn_equipment_terms_20_tidy before insert or update on rn_equipment_terms
  for each row execute function private.tidy_jurisdiction();

create table rn_equipment_agreements (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  account_name text,
  bill_to_name text,
  bill_to_address text,
  bill_to_city text,
  bill_to_state text,
  bill_to_postal_code text,
  customer_no text,
  jurisdiction text not null,
  agreement_date date not null,
  -- The day that decides on which check-in sheet the agreement stands: at first `agreement_date` or, if that was turned in already, the first day
  -- that wasn't.
  sheet_date date not null,
  terms_id uuid references rn_equipment_terms on delete set null,
  terms_title text not null,
  terms_body text not null,
  status text not null default 'draft' check (status in ('draft', 'issued', 'signed', 'void')),
  printed_at timestamptz,
  signature text check (private.is_ink(signature)),
  signed_on_paper boolean not null default false,
  signed_name text,
  signed_title text,
  signed_at timestamptz,
  signature_cleared_at timestamptz,
  signature_cleared_by uuid,
  signature_clears integer not null default 0,
  updated_at timestamptz not null default now()
);
create index on rn_equipment_agreements (account_id, agreement_date);
create index on rn_equipment_agreements (distributor_id, sheet_date);

alter table rn_equipment_agreements enable row level security;
call private.store_workers_write('rn_equipment_agreements', outlives => true);
create policy admins_remove on rn_equipment_agreements as restrictive for delete using ((select private.is_admin()));

-- The receipt for machines that were collected from a store on one day. Its signature columns are those of `rn_equipment_agreements`, because
-- `rn_equipment_sign` signs both.
create table rn_equipment_returns (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  bill_to_name text,
  bill_to_address text,
  bill_to_city text,
  bill_to_state text,
  bill_to_postal_code text,
  customer_no text,
  return_date date not null,
  -- Machines that this receipt still has to list, though they are on another one now: this one was signed or printed with them, but their return was
  -- undone, and they came back later. Each is a whole row of `rn_account_equipment`, as it was before it went onto the other receipt.
  undone jsonb not null default '[]',
  collected_by uuid,
  created_by uuid,
  status text not null default 'draft' check (status in ('draft', 'issued', 'signed', 'void')),
  printed_at timestamptz,
  signature text check (private.is_ink(signature)),
  signed_on_paper boolean not null default false,
  signed_name text,
  signed_title text,
  signed_at timestamptz,
  signature_cleared_at timestamptz,
  signature_cleared_by uuid,
  signature_clears integer not null default 0,
  updated_at timestamptz not null default now()
);
create index on rn_equipment_returns (account_id, return_date);

alter table rn_equipment_returns enable row level security;
call private.store_workers_write('rn_equipment_returns', outlives => true);
create policy admins_remove on rn_equipment_returns as restrictive for delete using ((select private.is_admin()));

-- Trigger for agreements and receipts on machines. A signature can't be changed, only taken off as a whole, and each clearing is recorded. As long as
-- the paper is signed, nothing else on it can change, except `printed_at`. An agreement that was issued keeps its wording, its date and its party,
-- even without a signature.
create function private.equipment_ink_guard() returns trigger language plpgsql as $$
declare
  was_inked constant boolean := old.signature is not null or old.signed_on_paper;
  inked constant boolean := new.signature is not null or new.signed_on_paper;
  wording constant text[] := '{jurisdiction,terms_id,terms_title,terms_body}';
  party constant text[] := '{account_id,agreement_date,customer_no,bill_to_name,bill_to_address,bill_to_city,bill_to_state,bill_to_postal_code}';
  changed text[];
begin
  if tg_table_name = 'rn_equipment_agreements' then
    new.account_name := old.account_name; new.sheet_date := old.sheet_date;
  else
    new.undone := old.undone;
  end if;
  new.signature_cleared_at := old.signature_cleared_at;
  new.signature_cleared_by := old.signature_cleared_by;
  new.signature_clears := old.signature_clears;
  changed := array(select key from jsonb_each(to_jsonb(new) - '{printed_at,updated_at}'::text[]) where value <> to_jsonb(old) -> key);

  perform private.check('account_id' <> all (changed) or not exists (select from rn_account_equipment where old.id in (agreement_id, return_id)),
    'This paper is for machines at another store.');
  if was_inked and inked then
    perform private.check(changed <@ wording, 'This document is already signed. Clear the signature first, then sign again.');
  elsif was_inked then
    new.signature_cleared_at := now();
    new.signature_cleared_by := auth.uid();
    new.signature_clears := old.signature_clears + 1;
    new.signed_at := null;
    -- The signer's name and title stay. They are filled in when the paper is signed again.
    new.signed_name := old.signed_name;
    new.signed_title := old.signed_title;
    new.status := case when old.status in ('draft', 'signed') then 'issued' else old.status end;
    perform private.clear_ink(old.id, old.signature, old.signed_at, private.machines_on(old.id));
  elsif inked then
    perform private.check(not private.is_borrowed_ink(new.id, new.signature, new.signed_at, private.machines_on(new.id)),
      'This signature was given for other machines. It has to be signed again.');
  else
    perform private.check(new.status <> 'signed' and new.signed_at is null, 'Nobody has signed this document yet.');
  end if;
  if tg_table_name = 'rn_equipment_agreements' and (old.status <> 'draft' or was_inked) then
    perform private.check((new.status <> 'draft' or old.status = 'draft') and not changed && (wording || party),
      'This agreement has been issued: its wording and its party can no longer change.');
  end if;
  return new;
end $$;

-- New agreements and receipts for machines are unsigned: `rn_equipment_sign` signs them.
create function private.guard_new_paper() returns trigger language plpgsql as $$
begin
  perform private.check(new.signature is null and not new.signed_on_paper and new.signed_at is null and new.status <> 'signed',
    'Nobody has signed this document yet.');
  new.signature_cleared_at := null; new.signature_cleared_by := null; new.signature_clears := 0;
  if tg_table_name = 'rn_equipment_returns' then new.undone := '[]'; end if;
  return new;
end $$;
create trigger rn_equipment_agreements_10_new before insert on rn_equipment_agreements for each row
  when (private.from_page()) execute function private.guard_new_paper();
create trigger rn_equipment_returns_10_new before insert on rn_equipment_returns for each row
  when (private.from_page()) execute function private.guard_new_paper();
create trigger rn_equipment_ink_guard before update on rn_equipment_agreements for each row
  when (private.from_page()) execute function private.equipment_ink_guard();
create trigger rn_equipment_ink_guard before update on rn_equipment_returns for each row
  when (private.from_page()) execute function private.equipment_ink_guard();

create trigger rn_equipment_agreements_20_stamp before insert on rn_equipment_agreements for each row execute function private.stamp_store();
-- Trigger that sets `sheet_date`, the day that decides on which check-in sheet an agreement on machines stands. An agreement on a sheet that was
-- turned in stays there, even if its date is corrected afterwards.
create function private.date_on_sheet() returns trigger language plpgsql as $$
declare
  closed constant date := private.closed_for(new.account_id);
begin
  new.sheet_date := case when old.sheet_date <= closed then old.sheet_date else greatest(new.agreement_date, closed + 1) end;
  return new;
end $$;
create trigger rn_equipment_sheet before insert or update of agreement_date on rn_equipment_agreements
  for each row execute function private.date_on_sheet();
-- A receipt has none of the columns that `private.stamp_store` fills. But the function also refuses a store of another distributor.
create trigger rn_equipment_returns_20_stamp before insert on rn_equipment_returns for each row execute function private.stamp_store();
create trigger rn_equipment_returns_10_login after insert or update on rn_equipment_returns for each row
  execute function private.own_login('collected_by', 'created_by');

-- The machines that stores have or had, lent or their own. Each machine has a row: five machines of one part are five rows.
create table rn_account_equipment (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  account_name text,
  territory_id uuid references territories on delete set null,
  part_no text not null,
  product_id uuid references rn_products on delete set null,
  description text,
  serial_no text,
  placed_on date,
  ownership text not null default 'loaned' check (ownership in ('loaned', 'owned')),
  cost numeric(12, 2),
  sold_price numeric(12, 2),
  sold_on date,
  invoice_id uuid references rn_invoices on delete cascade,
  source text not null default 'manual' check (source in ('manual', 'import', 'sale')),
  note text,
  agreement_id uuid references rn_equipment_agreements on delete set null,
  return_id uuid references rn_equipment_returns on delete set null,
  removed_on date,
  returned_condition text check (returned_condition in ('excellent', 'good', 'needs_work', 'unusable')),
  fittings_complete boolean,
  fittings_missing text,
  removed_note text,
  updated_at timestamptz not null default now()
);
create index on rn_account_equipment (account_id);
create index on rn_account_equipment (agreement_id);
create index on rn_account_equipment (return_id);
create index on rn_account_equipment (invoice_id);
alter table rn_stock_moves add foreign key (equipment_id) references rn_account_equipment on delete set null;

alter table rn_account_equipment enable row level security;
call private.store_workers_write('rn_account_equipment', outlives => true);

-- Trigger that refuses a new store with the id of a deleted one, if that has left machines or their paper. These outlive a store, and only the office
-- can read them then. If a new store had that id, others could, too.
create function private.refuse_deleted_store() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_account_equipment where account_id = new.id)
    and not exists (select from rn_equipment_agreements where account_id = new.id)
    and not exists (select from rn_equipment_returns where account_id = new.id),
    'That account was deleted, and its papers are the office''s now. Add it anew.');
  return null;
end $$;
create trigger rn_accounts_30_deleted after insert on accounts for each row execute function private.refuse_deleted_store();

-- How an agreement or a receipt has left the rep's hands: `signed`, or `printed` for the shop's own copy. Null while it has not.
create function private.gone_out(paper uuid) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select case when signature is not null or signed_on_paper then 'signed' when printed_at is not null then 'printed' end
  from (select id, signature, signed_on_paper, printed_at from rn_equipment_agreements
        union all select id, signature, signed_on_paper, printed_at from rn_equipment_returns) p
  where id = paper $$;

-- A fingerprint of what a signature on an agreement or a receipt is given for: the machines on it, and how they went out or came back. Serial
-- numbers, descriptions and notes don't count, because they may be corrected afterwards.
create function private.machines_on(paper uuid) returns text
language sql stable security definer set search_path = public, pg_temp as $$
  select md5(concat(jsonb_agg(to_jsonb(e) - '{serial_no,description,note,updated_at}'::text[] order by id)))
  from rn_account_equipment e where paper in (agreement_id, return_id) $$;

-- Checks that a machine at `store` may go onto an agreement or a receipt (`papers`: the table that has it). The paper has to be this store's, and
-- neither signed nor printed yet. It is locked until the machine is on it, because somebody may be signing it.
create function private.join_paper(papers regclass, paper uuid, store uuid) returns void language plpgsql as $$
declare
  held uuid;
  state text;
begin
  execute format('select id from %s where id = $1 and account_id = $2 for share', papers) into held using paper, store;
  perform private.check(held is not null, 'This paper is for machines at another store.');
  state := private.gone_out(paper);
  perform private.check(state is null, format('This paper is %s already, so no machine can join it.', state));
end $$;

-- Notes a machine in `undone` of its receipt, before the machine goes onto another one. The first receipt was signed or printed with this machine,
-- and still has to list it.
create function private.keep_on_paper(machine rn_account_equipment) returns void
language sql security definer set search_path = public, pg_temp as $$
  update rn_equipment_returns set undone = undone || to_jsonb(machine) where id = machine.return_id $$;

-- Guards what pages write to a machine at a store. Its part number and its store never change. Once its agreement is signed or printed, only the
-- columns in `free` can change. Once its receipt is signed or printed, what the receipt says about the machine can't change either.
create function private.guard_machine() returns trigger language plpgsql as $$
declare
  -- What can still change once a machine's agreement is signed or printed: its description, serial number and note, and how it comes back.
  free constant text[] := '{description,serial_no,note,return_id,removed_on,returned_condition,fittings_complete,fittings_missing,removed_note,updated_at}';
  agreement constant text := case when tg_op = 'UPDATE' then private.gone_out(old.agreement_id) end;
  receipt constant text := case when tg_op = 'UPDATE' then private.gone_out(old.return_id) end;
begin
  -- A machine keeps its part number, its store and its territory: they decide what comes back, and onto which van.
  if tg_op = 'UPDATE' then
    new.part_no := old.part_no; new.territory_id := old.territory_id;
    new.account_id := old.account_id; new.account_name := old.account_name;
  end if;
  -- Only `private.hand_over_machines` notes on which invoice a machine was sold. It deletes an invoice's machines when the invoice is voided, and
  -- adds the sold ones only if the invoice has none yet. So a machine that a page had put on the invoice would be deleted, or keep the sold ones out.
  new.invoice_id := old.invoice_id;
  if agreement is not null then
    perform private.check(new.agreement_id is not distinct from old.agreement_id,
      format('This machine is on a %s agreement and stays on it.', agreement));
    perform private.check(to_jsonb(new) - free = to_jsonb(old) - free,
      format('This machine is on a %s agreement, so its figures can no longer change.', agreement));
  end if;
  -- A machine whose return was undone is at the store again. It stays on its signed or printed receipt until it comes back on another one.
  if receipt is not null then
    if old.removed_on is null and new.return_id <> old.return_id then
      perform private.keep_on_paper(old);
    else
      perform private.check(
        (new.return_id, new.returned_condition, new.fittings_complete, new.fittings_missing, new.removed_note)
          is not distinct from (old.return_id, old.returned_condition, old.fittings_complete, old.fittings_missing, old.removed_note),
        format('%s is on a %s receipt and stays on it. %s the machine returned on its own line.', old.part_no, receipt,
          case receipt when 'signed' then 'Clear that signature first, or mark' else 'Mark' end));
    end if;
  end if;
  if new.agreement_id <> old.agreement_id or old.agreement_id is null and new.agreement_id is not null then
    perform private.join_paper('rn_equipment_agreements', new.agreement_id, new.account_id);
  end if;
  if new.return_id <> old.return_id or old.return_id is null and new.return_id is not null then
    perform private.join_paper('rn_equipment_returns', new.return_id, new.account_id);
  end if;
  return new;
end $$;
create trigger rn_account_equipment_10_guard before insert or update on rn_account_equipment for each row
  when (private.from_page()) execute function private.guard_machine();

-- Trigger that keeps a machine from being deleted while it is on a signed or printed agreement or receipt: the paper is drawn from its machines.
create function private.keep_listed_machine() returns trigger language plpgsql as $$
begin
  perform private.check(private.gone_out(old.agreement_id) is null,
    format('This machine is on a %s agreement and stays on it.', private.gone_out(old.agreement_id)));
  perform private.check(private.gone_out(old.return_id) is null,
    format('This machine is on a %s receipt and stays on it.', private.gone_out(old.return_id)));
  return old;
end $$;
create trigger rn_account_equipment_10_delete before delete on rn_account_equipment for each row
  when (private.from_page()) execute function private.keep_listed_machine();
create trigger rn_account_equipment_20_stamp before insert on rn_account_equipment for each row execute function private.stamp_store();

-- Reps, sales managers and admins may read what machines cost on the distributor's price list for equipment, even if their territories have other
-- price lists: they need the cost when they lend a machine.
create policy machines on rn_price_list_items for select using (
  distributor_id = (select private.my_distributor()) and (select private.works())
  and price_list_id = (select s.equipment_price_list_id from rn_distributor_settings s where s.distributor_id = private.my_distributor())
  and product_id in (select id from rn_products where kind = 'equipment'));

-- Answers a store's machines, agreements and receipts, as the Equipment card shows them. After a change, `rn_equipment_place`,
-- `rn_equipment_collect`, `rn_equipment_undo` and `rn_equipment_delete` answer the same, together with
--   `changed`  machines that others have changed since the person saw them; if there are any, nothing was written
--   `stock`    the stock locations that the machines left or joined
-- Each of these functions writes machines, paper and stock movements together, or none of them. The ids come from the device, so a change that is
-- sent again is made only once.
create function rn_equipment(p_account uuid) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'machines', (
      select coalesce(jsonb_agg(to_jsonb(e) || jsonb_build_object('document_no', i.document_no)
               order by e.removed_on nulls first, e.placed_on, e.part_no, e.id), '[]')
      from rn_account_equipment e left join rn_invoices i on i.id = e.invoice_id where e.account_id = p_account),
    'agreements', (
      select coalesce(jsonb_agg(a order by agreement_date desc, id), '[]') from rn_equipment_agreements a where account_id = p_account),
    'receipts', (select coalesce(jsonb_agg(r order by return_date desc, id), '[]') from rn_equipment_returns r where account_id = p_account)) $$;

create function private.store_name(store uuid) returns text language sql stable as $$ select name from accounts where id = store $$;

-- Locks a store's machines until the end of the transaction, so that people who change them at the same moment take turns.
create function private.lock_machines(store uuid) returns void language sql as $$
  select pg_advisory_xact_lock(hashtextextended('machines ' || store, 0)) $$;

-- For functions that change a store's machines: locks them, and refuses a login that may not work at this store. To such a login, the machines would
-- only seem to be gone.
create function private.hold_machines(store uuid) returns void language plpgsql as $$
begin
  perform private.work_store(store);
  perform private.lock_machines(store);
end $$;

-- Books machines out of the stock location `place`, or into it: one stock document, with a movement for each machine. `act` decides the direction,
-- and the words that people read there. `store`: the store's name.
create function private.move_machines(act text, store text, machines uuid[], place uuid, day date default null,
  document uuid default gen_random_uuid())
returns void language plpgsql as $$
declare
  -- How the document's notes begin. `private.happened_at`, `rn_equipment_place`, `rn_equipment_collect` and `rn_equipment_undo` recognise the
  -- document by these words: if you change them, change them there, too.
  heading constant text := case act
    when 'place' then 'Placed at %s: ' when 'undo' then 'Return undone at %s: ' when 'collect' then 'Returned from %s: '
    when 'delete' then 'Deleted from %s — never placed: ' end;
  words constant text := case act
    when 'collect' then 'Returned from %s%s' when 'delete' then 'deleted from %s — stock put back' else 'placed at %s%s' end;
  goes_out constant boolean := act in ('place', 'undo');
begin
  insert into rn_stock_docs (id, distributor_id, location_id, kind, status, doc_date, posted_at, notes)
  select document, private.my_distributor(), place, 'equipment', 'posted', day, now(),
         format(heading, store) || string_agg(part_no, ', ' order by nth)
  from unnest(machines) with ordinality m (id, nth) join rn_account_equipment using (id);
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, equipment_id, created_by, note)
  select distributor_id, place, product_id, part_no, case when goes_out then -1 else 1 end, case when goes_out then 'placement' else 'return' end,
         document, id, auth.uid(), format(words, store, ' · ' || serial_no)
  from rn_account_equipment where id = any (machines);
end $$;

-- The stock locations that these machines left or joined when they were last changed. `heading`: how the notes of that change's stock document begin,
-- such as "Placed at ". Without it, a change that is sent again could answer with a later movement of another kind.
create function private.moved_at(machines uuid[], heading text) returns jsonb language sql stable as $$
  select coalesce(jsonb_agg(distinct jsonb_build_object('kind', l.kind, 'name', l.name)), '[]')
  from rn_account_equipment e
  cross join lateral (
    select location_id, stock_doc_id from rn_stock_moves where equipment_id = e.id and created_at >= e.updated_at
    order by created_at desc, id desc limit 1) last
  join rn_stock_docs d on d.id = last.stock_doc_id and starts_with(d.notes, heading)
  join rn_stock_locations l on l.id = last.location_id
  where e.id = any (machines) $$;

-- Whom an agreement or a receipt is with, as columns of its row. This is the store with its own address, even if somebody else pays its bills: the
-- machines are there.
create function private.party(store uuid) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'distributor_id', a.distributor_id, 'account_id', a.id, 'customer_no', nullif(btrim(s.account_no), ''), 'bill_to_name', a.name,
    'bill_to_address', nullif(btrim(s.address), ''), 'bill_to_city', nullif(btrim(s.city), ''),
    'bill_to_state', nullif(upper(btrim(s.state)), ''), 'bill_to_postal_code', nullif(btrim(s.postal_code), ''))
  from accounts a left join rn_account_settings s on s.account_id = a.id where a.id = store $$;

-- Makes a loan agreement with a store, in the wording that is in force in the store's state. `asked`: the agreement's `id` and `agreement_date`.
-- Refuses if the state has no wording yet.
create function private.raise_agreement(store uuid, asked jsonb) returns void language plpgsql as $$
declare
  party constant jsonb := private.party(store);
  state constant text := party ->> 'bill_to_state';
  wording rn_equipment_terms;
begin
  select * into wording from rn_equipment_terms where distributor_id = private.my_distributor() and jurisdiction = state and active;
  perform private.check(wording.id is not null, format('No %s agreement wording yet - set it on the Organization page under Equipment.', state));
  perform private.write_rows('rn_equipment_agreements', jsonb_build_array(party || asked || jsonb_build_object(
    'jurisdiction', state, 'terms_id', wording.id, 'terms_title', wording.title, 'terms_body', wording.body)));
end $$;

-- Puts machines at a store: on loan, or the shop's own. `rn_equipment` explains the answer.
--   p_machines   `id`, `part_no`, and whatever is known of each
--   p_from       the location whose stock they leave; null for those that were there already
--   p_agreement  `id` and `agreement_date` of the agreement that they go out on; null for none
--   p_joining    machines that are on loan there without an agreement, and go onto this one
create function rn_equipment_place(p_account uuid, p_machines jsonb, p_from uuid default null, p_agreement jsonb default null,
  p_joining uuid[] default '{}')
returns jsonb language plpgsql as $$
declare
  paper constant uuid := p_agreement ->> 'id';
  machines constant uuid[] := array(select (m ->> 'id')::uuid from jsonb_array_elements(p_machines) m);
  changed uuid[] := '{}';
begin
  perform private.hold_machines(p_account);
  if not exists (select from rn_equipment_agreements where id = paper)
    and not exists (select from rn_account_equipment where id = any (machines)) then
    changed := array(select id from unnest(p_joining) joining (id) where not exists (
      select from rn_account_equipment e
      where e.id = joining.id and account_id = p_account and ownership = 'loaned' and removed_on is null and agreement_id is null));
    if changed <> '{}' then return rn_equipment(p_account) || jsonb_build_object('changed', changed, 'stock', '[]'::jsonb); end if;

    perform private.check(not exists (select from jsonb_to_recordset(p_machines) m (placed_on date) where placed_on > current_date + 1),
      'That day is still to come.');
    if paper is not null then perform private.raise_agreement(p_account, p_agreement); end if;
    perform private.write_rows('rn_account_equipment', (
      select jsonb_agg(m || jsonb_build_object('distributor_id', private.my_distributor(), 'account_id', p_account, 'agreement_id', paper))
      from jsonb_array_elements(p_machines) m));
    update rn_account_equipment set agreement_id = paper, updated_at = now() where id = any (p_joining);
    if p_from is not null and machines <> '{}' then
      perform private.move_machines('place', private.store_name(p_account), machines, p_from,
        (select max(placed_on) from rn_account_equipment where id = any (machines)));
    end if;
  end if;
  return rn_equipment(p_account) || jsonb_build_object('changed', changed, 'stock', private.moved_at(machines, 'Placed at '));
end $$;

-- Takes machines back from a store, each onto the van of the territory that lent it. `rn_equipment` explains the answer.
--   p_machines  their `id`, and on a receipt how each one came back
--   p_receipt   the id of the receipt; null if none is made
create function rn_equipment_collect(p_account uuid, p_machines jsonb, p_on date, p_receipt uuid default null) returns jsonb language plpgsql as $$
declare
  machines constant uuid[] := array(select (m ->> 'id')::uuid from jsonb_array_elements(p_machines) m);
  changed uuid[] := '{}';
  leaving uuid[];
  written integer;
  van record;
  early rn_account_equipment;
begin
  perform private.hold_machines(p_account);
  if not exists (select from rn_equipment_returns where id = p_receipt) then
    changed := array(select id from unnest(machines) asked (id) where not exists (
      select from rn_account_equipment e
      where e.id = asked.id and account_id = p_account and ownership = 'loaned' and (removed_on is null or removed_on = p_on and p_receipt is null)));
    if changed <> '{}' then return rn_equipment(p_account) || jsonb_build_object('changed', changed, 'stock', '[]'::jsonb); end if;

    -- If a machine's `placed_on` is still to come, it was mistyped, and mustn't keep the machine from coming back.
    select * into early from rn_account_equipment where id = any (machines) and placed_on > p_on and placed_on <= current_date limit 1;
    perform private.check(early.id is null, format('%s went out on %s, so it can''t have come back before.', early.part_no, early.placed_on));
    leaving := array(
      select id from unnest(machines) with ordinality m (id, nth) join rn_account_equipment using (id) where removed_on is null order by nth);
    if p_receipt is null then
      update rn_account_equipment set removed_on = p_on, updated_at = now() where id = any (leaving);
      get diagnostics written = row_count;
    else
      perform private.write_rows('rn_equipment_returns', jsonb_build_array(private.party(p_account) || jsonb_build_object(
        'id', p_receipt, 'return_date', p_on, 'collected_by', auth.uid(), 'created_by', auth.uid())));
      update rn_account_equipment e
      set removed_on = p_on, return_id = p_receipt, returned_condition = m.returned_condition, fittings_complete = m.fittings_complete,
        fittings_missing = m.fittings_missing, removed_note = m.removed_note, updated_at = now()
      from jsonb_populate_recordset(null::rn_account_equipment, p_machines) m where e.id = m.id;
      get diagnostics written = row_count;
    end if;
    -- Row rules may have kept some machines from being marked as returned. Those must not be booked onto a van.
    perform private.check(written = cardinality(leaving), 'This login may not take these machines back.');
    for van in
      select l.id, array_agg(e.id order by array_position(leaving, e.id)) as machines
      from rn_account_equipment e
      join rn_stock_locations l on l.kind = 'territory' and l.active
        and l.territory_id = coalesce(e.territory_id, (select territory_id from accounts where id = p_account))
      where e.id = any (leaving) group by l.id order by l.id
    loop
      perform private.move_machines('collect', private.store_name(p_account), van.machines, van.id, p_on);
    end loop;
  end if;
  return rn_equipment(p_account) || jsonb_build_object('changed', changed, 'stock', private.moved_at(machines, 'Returned from '));
end $$;

-- Undoes a machine's return: it is at the store after all. If the return brought it onto a van, it is taken off there. A receipt that is neither
-- signed nor printed no longer lists it. `p_seen`: the day of the return that the person saw. `rn_equipment` explains the answer.
-- Whether the machine is on a van shows in its last movement. The sum of its movements can't tell: lending and returning it come to 0.
create function rn_equipment_undo(p_account uuid, p_machine uuid, p_seen date) returns jsonb language plpgsql as $$
declare
  last rn_stock_moves;
begin
  perform private.hold_machines(p_account);
  update rn_account_equipment set removed_on = null, return_id = case when private.gone_out(return_id) is not null then return_id end, updated_at = now()
  where id = p_machine and removed_on = p_seen;
  if found then
    select * into last from rn_stock_moves where equipment_id = p_machine order by created_at desc, id desc limit 1;
    if last.qty > 0 then
      perform private.move_machines('undo', private.store_name(p_account), array[p_machine], last.location_id);
    end if;
  end if;
  return rn_equipment(p_account) || jsonb_build_object(
    'changed', array(select p_machine where not exists (select from rn_account_equipment where id = p_machine and removed_on is null)),
    'stock', private.moved_at(array[p_machine], 'Return undone at '));
end $$;

-- Deletes a machine that was never at the store. `rn_equipment` explains the answer.
-- First, the stock location that the machine came from gets it back: without the machine's row, nobody could tell which movement was its own. The
-- stock document for that has the machine's id, so the answer is the same if the request is sent again. If a machine with this id was deleted before
-- and added again, the document gets a new id.
create function rn_equipment_delete(p_account uuid, p_machine uuid) returns jsonb language plpgsql as $$
declare
  net numeric;
  origin uuid;
begin
  perform private.hold_machines(p_account);
  if exists (select from rn_account_equipment where id = p_machine and removed_on is not null) then
    return rn_equipment(p_account) || jsonb_build_object('changed', array[p_machine], 'stock', '[]'::jsonb);
  end if;
  select sum(qty), (array_agg(location_id order by created_at, id) filter (where qty < 0))[1] into net, origin
  from rn_stock_moves where equipment_id = p_machine;
  if net < 0 then
    begin
      perform private.move_machines('delete', private.store_name(p_account), array[p_machine], origin,
        document => case when exists (select from rn_stock_docs where id = p_machine) then gen_random_uuid() else p_machine end);
    exception when others then
      if not private.is_refusal(sqlstate) then raise; end if;
      -- By `detail`, the page says that the stock could not be put back.
      raise exception using errcode = sqlstate, message = sqlerrm, detail = 'stock';
    end;
  end if;
  delete from rn_account_equipment where id = p_machine;
  -- If nothing was deleted, an earlier try may have deleted the machine: then its movements no longer name it, and `net` is null. If they still do,
  -- the row rules have kept this login from deleting it.
  perform private.check(found or coalesce(net, 0) >= 0, 'This login may not delete this machine.');
  return rn_equipment(p_account) || jsonb_build_object('changed', '{}'::uuid[], 'stock', (
    select coalesce(jsonb_agg(jsonb_build_object('kind', l.kind, 'name', l.name)), '[]')
    from rn_stock_docs d join rn_stock_locations l on l.id = d.location_id where d.id = p_machine));
end $$;

-- Signs an agreement or a receipt for the machines that stood on it when it was shown (`p_seen`, each with its `id`). Answers null when this
-- login can't see it any more. `signed` is false when somebody else has signed, or a machine has come, gone or changed: nothing was written.
-- Nobody signs for nothing, nor that a machine was collected which stands at the store.
create function rn_equipment_sign(p_paper uuid, p_seen jsonb, p_ink jsonb) returns jsonb language plpgsql as $$
declare
  papers constant regclass := case when exists (select from rn_equipment_agreements where id = p_paper)
    then 'rn_equipment_agreements' else 'rn_equipment_returns' end;
  ink constant rn_equipment_returns := jsonb_populate_record(null::rn_equipment_returns, p_ink);
  paper rn_equipment_returns;
  signed boolean;
  machines rn_account_equipment[];
  still_there text;
begin
  execute format('select private.enter_store(account_id), private.lock_machines(account_id) from %s where id = $1', papers) using p_paper;
  execute format('select (jsonb_populate_record(null::rn_equipment_returns, to_jsonb(p))).* from %s p where id = $1 for no key update', papers)
    into paper using p_paper;
  if paper.id is null then return null; end if;
  if paper.signature is not null or paper.signed_on_paper then
    signed := (paper.signature, paper.signed_on_paper, paper.signed_name, paper.signed_at)
      is not distinct from (ink.signature, coalesce(ink.signed_on_paper, false), ink.signed_name, ink.signed_at);
  else
    signed := not exists (
      select from (select * from rn_account_equipment where p_paper in (agreement_id, return_id)) e
      full join jsonb_array_elements(p_seen) seen on e.id = (seen ->> 'id')::uuid
      where (to_jsonb(e) @> seen) is not true);
    if signed then
      machines := array(select e from rn_account_equipment e where p_paper in (agreement_id, return_id));
      select part_no into still_there from unnest(machines) where return_id = p_paper and removed_on is null limit 1;
      perform private.check(machines <> '{}', 'No machine is left on this paper, so there is nothing to sign for.');
      perform private.check(still_there is null, still_there || ' stands at the store again. Collect it on another receipt first.');
      execute format('update %s set signature = $2, signed_on_paper = $3, signed_name = $4, signed_title = $5, signed_at = $6, status = ''signed'', '
        || 'updated_at = now() where id = $1', papers)
        using p_paper, ink.signature, coalesce(ink.signed_on_paper, false), ink.signed_name, ink.signed_title, ink.signed_at;
    end if;
  end if;
  return rn_equipment(paper.account_id) || jsonb_build_object('signed', signed);
end $$;

-- Replaces the wording of a state's loan agreements by a new one, in one step: without a wording, no agreement could be made there. `p_seen`: the id
-- of the wording that the person saw in force; null if there was none. Answers false, and writes nothing, if another one is in force by now.
create function rn_equipment_word(p_wording jsonb, p_seen uuid) returns boolean language plpgsql as $$
declare
  wording constant rn_equipment_terms := jsonb_populate_record(null::rn_equipment_terms, p_wording);
  standing uuid;
begin
  perform pg_advisory_xact_lock(hashtextextended('wording ' || private.my_distributor(), 0));
  if exists (select from rn_equipment_terms where id = wording.id) then return true; end if;
  select id into standing from rn_equipment_terms
  where distributor_id = private.my_distributor() and jurisdiction = upper(btrim(wording.jurisdiction)) and active for update;
  if standing is distinct from p_seen then return false; end if;
  update rn_equipment_terms set active = false, updated_at = now() where id = standing;
  insert into rn_equipment_terms (id, distributor_id, jurisdiction, code, title, body)
  values (wording.id, private.my_distributor(), wording.jurisdiction, wording.code, wording.title, wording.body);
  return true;
end $$;
