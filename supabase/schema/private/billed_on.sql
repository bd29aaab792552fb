-- What a call's paper bills, line by line, but for `free`, which is being written anew. Here and below each plan is kept: to plan anew for the ids
-- that are handed in takes longer than the work.
create or replace function private.billed_on(call uuid, free uuid[]) returns table (document uuid, part_no text, sort integer, part text, back boolean, qty numeric)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
begin
  return query
    select i.id, l.part_no, l.sort, private.part_of(coalesce(v.product_id, l.product_id), coalesce(v.part_no, l.part_no), l.distributor_id),
      i.kind = 'credit', abs(coalesce(l.qty_asked, l.qty))
    from rn_invoices i
    join rn_invoice_lines l on l.invoice_id = i.id
    -- Billed under a number of its own, it is still the sheet's part.
    left join rn_visit_lines v on v.id = l.visit_line_id
    where i.visit_id = call and i.status <> 'void' and i.id <> all (free) and not private.is_again(i);
end $$;
