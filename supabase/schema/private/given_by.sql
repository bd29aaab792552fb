-- The goods on a document, line by line, special orders included. `qty`: what the store gets. `back`: how many more were pulled for it, and come back
-- to the warehouse.
-- If a line has a part number that only the accounting system knows, the catalogue's number replaces it: otherwise these goods would be counted apart
-- from the rest of the part's stock.
create or replace function private.given_by(document uuid) returns table (product_id uuid, part_no text, part text, qty numeric, back numeric)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  select l.product_id,
    -- `private.part_of` looks into the catalogue, so it is called only for the few lines whose number differs from the product's. As a condition of
    -- the join, it would run for every line.
    case when p.part_no <> l.part_no and private.part_of(null, l.part_no, l.distributor_id) <> p.id::text then p.part_no else l.part_no end,
    private.part_of(l.product_id, l.part_no, l.distributor_id), l.qty, coalesce(l.qty_back, 0)
  from rn_invoice_lines l left join rn_products p on p.id = l.product_id
  where l.invoice_id = document and (l.qty <> 0 or l.qty_back > 0);
end $$;
