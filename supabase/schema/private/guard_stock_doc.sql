-- Guards what pages write to stock documents.
--   - Counts, receipts and documents about machines are posted as they are written, and never change.
--   - Loads and transfers begin as drafts, and then go from step to step (`private.guard_load`, `private.guard_transfer`). Nothing else on them can
--     change, except for a load's notes.
--   - Stock orders are refused, because they have functions of their own.
--   - A document can be deleted as long as it has moved no stock, and a transfer only until it is sent. Once a load is pulled, only the warehouse can
--     discard it, and only if the van has asked for that.
create or replace function private.guard_stock_doc() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  -- Columns that a page may send along: `private.stamp_stock_doc` sets or corrects them. `seen` is only compared.
  stamped constant text[] := '{posted_at,sent_by,received_by,pulled_at,verified_at,discard_requested_at,discard_requested_by_name,seen}';
  kind text := coalesce(old.kind, new.kind);
  no_more text := format('This %s can no longer be changed.', kind);
  covers boolean := coalesce(old.location_id, new.location_id) = any (private.covered_locations());
  van boolean;
  other text;
  changeable text[];
begin
  perform private.check(kind <> 'order', 'A stock order is placed and received as a whole.');

  if tg_op = 'INSERT' then
    -- The goods of a load come from the warehouse.
    if kind = 'load' then
      new.counterparty_location_id := (
        select id from rn_stock_locations l where l.distributor_id = new.distributor_id and l.kind = 'warehouse' and l.active);
    end if;
    select l.kind = 'territory' into van from rn_stock_locations l where l.id = new.location_id and l.distributor_id = new.distributor_id;
    select l.kind into other from rn_stock_locations l where l.id = new.counterparty_location_id and l.distributor_id = new.distributor_id;
    perform private.check(
      case kind
        when 'transfer' then covers and van and other = 'territory' and new.counterparty_location_id <> new.location_id
        when 'load' then covers and van
        when 'equipment' then van is not null and private.works()
        else covers end,
      'This stock location is outside your reach.');
    perform private.check(
      new.status = case when kind in ('transfer', 'load') then 'draft' else 'posted' end
      and num_nonnulls(new.sent_at, new.received_at, new.pulled_by, new.verified_by, new.discard_requested_by) = 0, no_more);
    new.created_by := coalesce(new.created_by, auth.uid());
    new.created_at := now();
    return new;
  end if;

  if tg_op = 'DELETE' then
    perform private.check(old.status <> 'void', 'This transfer was declined.');
    if kind = 'load' then
      perform private.check(old.status = 'draft' and not private.has_moved(old.id), 'This load has already been received.');
      if old.discard_requested_by is not null and private.may('pull_bulk') then return old; end if;
      perform private.check(old.pulled_by is null or not covers, 'This load has been pulled, so only the warehouse can discard it.');
    end if;
    -- If this answers null, nothing is deleted. That is no error, because pages notice that no row comes back.
    return case when case kind
      when 'load' then covers
      when 'transfer' then covers and old.sent_at is null
      else old.created_by = auth.uid() and not private.has_moved(old.id) end then old end;
  end if;

  changeable := stamped || case kind
    when 'transfer' then '{status,sent_at,received_at}'
    when 'load' then '{status,notes,pulled_by,verified_by,discard_requested_by}' end::text[];
  perform private.check(kind in ('transfer', 'load') and to_jsonb(new) - changeable = to_jsonb(old) - changeable, no_more);
  if kind = 'transfer' then
    perform private.guard_transfer(old, new);
    return new;
  end if;
  perform private.guard_load(old, new);
  -- If the load has other lines by now than the person who signs has seen, nothing is written. The page gets no row back, and reads the load anew.
  return case when new.seen is null or not exists (select from private.unseen_lines(new.id, new.seen))
    and jsonb_array_length(new.seen) = (select count(*) from rn_stock_doc_lines where stock_doc_id = new.id) then new end;
end $$;
