-- What a place gives of a document, line by line: special orders come from where they lie. A number that only the accounting system knows would stand
-- beside the stock of the part, so such goods move under the catalogue's own.
create or replace function private.given_by(document uuid) returns table (product_id uuid, part_no text, part text, qty numeric, back numeric)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  select l.product_id,
    -- The catalogue is asked only about the few that differ: as a join's condition it would be for every line.
    case when p.part_no <> l.part_no and private.part_of(null, l.part_no, l.distributor_id) <> p.id::text then p.part_no else l.part_no end,
    private.part_of(l.product_id, l.part_no, l.distributor_id), l.qty, coalesce(l.qty_back, 0)
  from rn_invoice_lines l left join rn_products p on p.id = l.product_id
  where l.invoice_id = document and (l.qty <> 0 or l.qty_back > 0);
end $$;
