-- Refuses movements that don't fit their document. It looks at all movements of a statement together, after they are written, because a transfer has
-- to move the same goods at both vans. If two devices receive the same load at once, the second one waits here for the load's row, and then finds the
-- movements of the first.
create or replace function private.guard_stock_moves() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  covered uuid[] := private.covered_locations();
  goods text;
begin
  perform from rn_stock_docs where id in (select stock_doc_id from written) order by id for no key update;
  perform from rn_account_equipment where id in (select equipment_id from written) order by id for no key update;

  perform private.check(not exists (
    select from written w join rn_stock_docs d on d.id = w.stock_doc_id
    where w.reason = 'load' and d.kind = 'load' and (d.status <> 'draft' or exists (
      select from rn_stock_moves m where m.stock_doc_id = d.id and m.id not in (select id from written)))),
    'This load has already been received.');
  perform private.check(not exists (
    select from written w join rn_stock_docs d on d.id = w.stock_doc_id where w.reason = 'load' and d.kind = 'load' and private.awaits_pull(d)),
    'The warehouse pulls this load first.');

  perform private.check(not exists (
    select from written w join rn_stock_docs d on d.id = w.stock_doc_id
    where w.reason = 'transfer' and d.kind = 'transfer' and d.received_at is null),
    'Both ends sign before stock moves.');

  perform private.check(not exists (
    select from written w
    left join rn_stock_docs d on d.id = w.stock_doc_id and d.distributor_id = w.distributor_id
    left join rn_stock_locations l on l.id = w.location_id
    where w.invoice_id is not null
      or (w.equipment_id is not null) <> (d.kind = 'equipment')
      or case d.kind
        when 'count' then w.reason = 'count' and w.location_id = d.location_id and w.location_id = any (covered)
        when 'receipt' then w.reason = 'purchase' and w.qty > 0 and w.location_id = d.location_id and w.location_id = any (covered)
        when 'load' then w.reason = 'load' and w.qty > 0 and w.location_id = d.location_id and w.location_id = any (covered)
        when 'transfer' then w.reason = 'transfer' and d.status = 'draft' and d.counterparty_location_id = any (covered) and exists (
          select from rn_stock_doc_lines r
          where r.stock_doc_id = d.id and r.part_no = w.part_no and r.qty_requested > 0
            and w.qty = case w.location_id when d.location_id then -r.qty_requested when d.counterparty_location_id then r.qty_requested end)
        when 'equipment' then w.location_id = d.location_id and (w.reason, w.qty) in (('placement', -1), ('return', 1)) and exists (
          select from rn_account_equipment e
          where e.id = w.equipment_id and e.part_no = w.part_no and (
            l.id = any (covered) or l.kind = 'warehouse' and w.qty < 0
            -- Other places from which a machine may leave, or to which it may come back: the van that served the store when the machine came, and
            -- places where it was moved before.
            or l.territory_id = e.territory_id
            or exists (select from rn_stock_moves m where m.equipment_id = e.id and m.location_id = l.id and m.created_at < w.created_at)))
        else false end is not true)
    and not exists (
      select from (
        select id, qty, lag(qty) over (partition by equipment_id order by created_at, id) as before
        from rn_stock_moves where equipment_id in (select equipment_id from written)) story
      where qty = before and id in (select id from written)),
    'This movement does not fit its document.');

  -- Only machines can be placed at a store: other goods leave the warehouse on a load. A part that is not in the catalogue may be a machine, but it
  -- can be placed from the warehouse only by a login that may change the warehouse's stock.
  select string_agg(distinct w.part_no, ', ') into goods
  from written w
  left join private.product_of(w.part_no) p on true
  where w.reason = 'placement' and (p.kind <> 'equipment' or p.id is null and w.location_id <> all (covered)
      and exists (select from rn_stock_locations where id = w.location_id and kind = 'warehouse'))
    and not exists (select from rn_stock_moves m
                    where m.equipment_id = w.equipment_id and m.location_id = w.location_id and m.created_at < w.created_at);
  perform private.check(goods is null, format('The catalogue does not call %s a machine, so it can''t be placed as one.', goods));

  perform private.check(not exists (
    select from rn_stock_moves where stock_doc_id in (select stock_doc_id from written where reason = 'transfer')
    group by stock_doc_id, part_no having sum(qty) <> 0),
    'A transfer moves the same goods at both vans.');
  return null;
end $$;
