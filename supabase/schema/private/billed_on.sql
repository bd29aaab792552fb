-- What the documents of a call bill, line by line. Void documents don't count, nor does a document that was made beside an older one for the same
-- goods (`private.is_again`). `free`: further documents that don't count, because they are being rewritten. `qty`: what was asked for,
-- also if the warehouse had less. `back`: whether the goods come back.
-- The plan is kept (`force_generic_plan`), because planning the query anew each time takes longer than running it.
create or replace function private.billed_on(call uuid, free uuid[]) returns table (document uuid, part_no text, sort integer, part text, back boolean, qty numeric)
language plpgsql stable rows 20 set plan_cache_mode = force_generic_plan as $$
begin
  return query
    select i.id, l.part_no, l.sort, private.part_of(coalesce(v.product_id, l.product_id), coalesce(v.part_no, l.part_no), l.distributor_id),
      i.kind = 'credit', abs(coalesce(l.qty_asked, l.qty))
    from rn_invoices i
    join rn_invoice_lines l on l.invoice_id = i.id
    -- Paper may bill a part under another number than the count sheet's. The call's line tells which part it is.
    left join rn_visit_lines v on v.id = l.visit_line_id
    where i.visit_id = call and i.status <> 'void' and i.id <> all (free) and not private.is_again(i);
end $$;
