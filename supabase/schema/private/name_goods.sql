-- Loads, transfers and machines keep the part number that they were written with. If it means another product by now, or none, their new movements
-- get the number that their own product has. Counts and stores' documents are left out: they have just asked the catalogue, which takes a moment for
-- each part.
create or replace function private.name_goods() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_stock_moves m set part_no = p.part_no
  from written w join rn_products p on p.id = w.product_id
  where m.id = w.id and w.reason <> 'count' and w.invoice_id is null
    and p.part_no <> w.part_no and p.id is distinct from (select id from private.product_of(w.part_no, w.distributor_id));
  return null;
end $$;
