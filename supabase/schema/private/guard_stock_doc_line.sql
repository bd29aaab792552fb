-- Guards what pages write to the lines of loads and transfers. Only the sending van writes those of a transfer, until it has signed. On a load, the
-- van writes what it asks for and what it has received, and the warehouse what it has pulled. Once the load is received, its lines stay as they are.
create or replace function private.guard_stock_doc_line() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  line rn_stock_doc_lines := coalesce(new, old);
  pulled constant text[] := '{qty_received,pulled_at,pulled_by}';
  doc rn_stock_docs;
  covers boolean;
  unsigned boolean;
  no_more text;
begin
  -- An upsert of a line that is on file comes here twice: first as an insert, which is let through, and then as an update.
  if tg_op = 'INSERT' and exists (select from rn_stock_doc_lines where id = new.id) then return new; end if;
  -- Waits while somebody signs the document, and lets nobody sign it until this line is saved.
  select * into doc from rn_stock_docs where id = line.stock_doc_id for share;
  perform private.check(found, 'This stock location is outside your reach.');
  no_more := format('This %s can no longer be changed.', doc.kind);
  covers := doc.location_id = any (private.covered_locations());

  perform private.check(doc.kind <> 'order', 'A stock order is placed and received as a whole.');
  -- A load whose stock has moved was received, even if it's still a draft: a device may write the movements first, and the load's status afterwards.
  perform private.check(doc.kind <> 'load' or doc.status = 'draft' and not private.has_moved(doc.id), 'This load has already been received.');
  perform private.check(doc.status <> 'void', 'This transfer was declined.');
  unsigned := doc.status = 'draft' and doc.sent_at is null;
  -- If this answers null, nothing is deleted. That is no error, because pages count the rows that come back.
  if tg_op = 'DELETE' then return case when unsigned and covers then old end; end if;
  perform private.check(
    unsigned and (new.stock_doc_id = old.stock_doc_id) is not false and new.special_order_id is not distinct from old.special_order_id, no_more);
  if doc.kind = 'transfer' then
    perform private.check(covers, 'Only the van that sends can sign this.');
    return new;
  end if;

  -- On a verified load, the van can still enter what it has received, and add parts that came without being asked for.
  perform private.check(doc.verified_by is null or covers and (tg_op = 'UPDATE' or new.qty_requested = 0),
    'This load is verified, so nothing can be added to it.');
  perform private.check((new.pulled_at, new.pulled_by) is not distinct from (old.pulled_at, old.pulled_by) or private.may('pull_bulk'), no_more);
  if new.pulled_at is not null and new.pulled_at is distinct from old.pulled_at then new.pulled_at := now(); end if;
  if covers then return new; end if;
  -- The warehouse can enter what it has pulled, and add parts that the rep has phoned about. It can't change what the van has asked for.
  if tg_op = 'INSERT' then
    perform private.check(new.added_at is not null and private.may('pull_bulk'), no_more);
  else
    perform private.check(to_jsonb(new) - pulled = to_jsonb(old) - pulled and (private.may('pull_bulk') or private.may('verify')), no_more);
  end if;
  return new;
end $$;
