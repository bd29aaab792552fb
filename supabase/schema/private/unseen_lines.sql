-- The lines of a load that are missing in `seen`, or have other quantities there. `seen`: the lines as somebody has them on the screen.
create or replace function private.unseen_lines(load uuid, seen jsonb) returns setof rn_stock_doc_lines language sql stable as $$
  select l.* from rn_stock_doc_lines l
  where stock_doc_id = load and not exists (
    select from jsonb_to_recordset(seen) s (id uuid, qty_requested numeric(12,3), qty_received numeric(12,3))
    where s.id = l.id and s.qty_requested = l.qty_requested and s.qty_received is not distinct from l.qty_received) $$;
