-- Posts goods that a supplier has brought to a van or to the warehouse. `p_lines`: the `part_no` and `qty` of each part. Answers `received`, the
-- quantities that are posted under `p_id`, and `hand`, what the place holds now. If an earlier press has posted them already, those count, and
-- nothing is written.
create or replace function rn_receipt_post(p_id uuid, p_location uuid, p_lines jsonb) returns jsonb
language plpgsql as $$
begin
  perform private.hold();
  insert into rn_stock_docs (id, distributor_id, location_id, kind, status, notes)
  select p_id, private.my_distributor(), p_location, 'receipt', 'posted',
         format('%s line%s, %s units received', count(*), case when count(*) <> 1 then 's' end, trim_scale(round(sum(qty), 3)))
  from jsonb_to_recordset(p_lines) l (qty numeric)
  on conflict (id) do nothing;
  if found then
    insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
    select private.my_distributor(), p_location, p.id, l.part_no, l.qty, 'purchase', p_id, auth.uid()
    from jsonb_to_recordset(p_lines) l (part_no text, qty numeric)
    left join private.product_of(l.part_no) p on true;
  end if;
  return jsonb_build_object(
    'received', (select jsonb_object_agg(part_no, qty) from rn_stock_moves where stock_doc_id = p_id), 'hand', private.on_hand(p_location));
end $$;
