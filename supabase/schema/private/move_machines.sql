-- Books machines out of the stock location `place`, or into it: one stock document, with a movement for each machine. `act` decides the direction,
-- and the words that people read there. `store`: the store's name.
create or replace function private.move_machines(act text, store text, machines uuid[], place uuid, day date default null,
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
