-- The stock locations that these machines left or joined when they were last changed. `heading`: how the notes of that change's stock document begin,
-- such as "Placed at ". Without it, a change that is sent again could answer with a later movement of another kind.
create or replace function private.moved_at(machines uuid[], heading text) returns jsonb language sql stable as $$
  select coalesce(jsonb_agg(distinct jsonb_build_object('kind', l.kind, 'name', l.name)), '[]')
  from rn_account_equipment e
  cross join lateral (
    select location_id, stock_doc_id from rn_stock_moves where equipment_id = e.id and created_at >= e.updated_at
    order by created_at desc, id desc limit 1) last
  join rn_stock_docs d on d.id = last.stock_doc_id and starts_with(d.notes, heading)
  join rn_stock_locations l on l.id = last.location_id
  where e.id = any (machines) $$;
