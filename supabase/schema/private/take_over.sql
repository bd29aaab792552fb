-- Rewrites the lines of a document to what its call has to bill. `wanted`: what `private.order_of` answers; only the lines for this kind of document
-- count. Answers `changes`, the parts with another quantity than before, and `prices`, the parts that cost something else by now. A line keeps the
-- price that it was made with.
create or replace function private.take_over(document rn_invoices, wanted private.call_line[]) returns jsonb language plpgsql as $$
declare
  answer jsonb;
begin
  with line as materialized (
    select *, ordinality as nth from unnest(wanted) with ordinality
    where (kind, product_kind) = (document.kind, coalesce(document.product_kind, 'product'))
  ), there as materialized (
    select *, private.part_of(product_id, part_no, distributor_id) as part, coalesce(qty_asked, qty) as asks
    from rn_invoice_lines where invoice_id = document.id
  ), own as materialized (
    select nth, id from line join there using (visit_line_id)
  ), pair as materialized (
    select * from own
    union all
    -- A document's line may name a line of the call that a later save has replaced. Then it belongs to the call's line for the same part.
    select nth, id
    from (select nth, part, row_number() over (partition by part order by nth) as of_part from line where nth not in (select nth from own)) l
    join (select id, part, row_number() over (partition by part order by sort) as of_part from there where id not in (select id from own)) t
      using (part, of_part)
  ), changed as (
    -- If another quantity is ordered now, it doesn't count any more that the warehouse had too little for the former one.
    update rn_invoice_lines l set visit_line_id = w.visit_line_id, note = w.note, qty = case when asks = w.qty then l.qty else w.qty end,
      qty_asked = case when asks = w.qty then l.qty_asked end, short_note = case when asks = w.qty then l.short_note end,
      unit_price = coalesce(l.unit_price, w.unit_price), unit_incentive = case when l.unit_price is null then w.unit_incentive else l.unit_incentive end
    from pair join line w using (nth) join there t using (id)
    where l.id = t.id and ((t.visit_line_id, t.note, asks) is distinct from (w.visit_line_id, w.note, w.qty)
      or t.unit_price is null and w.unit_price is not null)
  ), added as (
    insert into rn_invoice_lines (distributor_id, invoice_id, visit_line_id, part_no, product_id, description, oem, qty, unit_price, unit_incentive,
                                  note, sort)
    select document.distributor_id, document.id, visit_line_id, part_no, product_id, description, oem, qty, unit_price, unit_incentive, note,
      (select coalesce(max(sort), -1) from there) + row_number() over (order by nth)
    from line where nth not in (select nth from pair)
  ), gone as (
    delete from rn_invoice_lines where invoice_id = document.id and id not in (select id from pair)
  ), compared as (
    select row_number() over (order by nth, t.sort) as place, coalesce(t.part_no, w.part_no) as part_no, t.id is not null as stood,
      t.qty as was, asks, w.qty as now, not w.oem and w.unit_price is null as unpriced,
      t.unit_price + coalesce(t.unit_incentive, 0) as billed, w.unit_price + coalesce(w.unit_incentive, 0) as costs
    from line w left join pair using (nth) full join there t using (id)
  )
  select jsonb_build_object(
    'changes', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'was', trim_scale(was), 'now', trim_scale(now),
      'unpriced', not stood and unpriced) order by place) filter (where asks is distinct from now), '[]'),
    'prices', coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'was', billed, 'now', costs) order by place)
      filter (where stood and costs is not null and billed is distinct from costs), '[]'))
  into answer from compared;
  return answer;
end $$;
