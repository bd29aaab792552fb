-- Writes the movements of a count: for each part, the difference between what was counted and what the place held.
create or replace function private.adjust(count uuid, place uuid, sheet jsonb) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(
    exists (select from rn_stock_docs where id = count and kind = 'count' and location_id = place and created_by = auth.uid()),
    'This count can no longer be changed.');
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, counted, expected, created_by)
  select d.distributor_id, d.location_id, r.product_id, r.part_no, r.counted - r.held, 'count', d.id, r.counted, r.held, auth.uid()
  from rn_stock_docs d, private.counted_rows(d.location_id, d.id, sheet) r
  where d.id = count;
end $$;
