-- What the van lacks if these documents are submitted in this order. Only drafts of invoices count. Answers
--   short    the lines for which too little is left: `id`, `part`, and `by`, how many units are missing for this line and for those of the same part
--            before it, however they write the part number. A part that was never counted or loaded there is never short
--   allowed  how many units a line may lack
--   stops    whether a line lacks more than that, and the distributor allows no stock below 0
create or replace function private.check_van(documents uuid[]) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp set plan_cache_mode = force_generic_plan as $$
begin
  return (
    with document as materialized (
      select i.id, place, private.giving_van(i) as van from unnest(documents) with ordinality d (id, place) join rn_invoices i using (id)
      where i.status = 'draft' and i.kind = 'product'
    ), line as materialized (
      select l.id, l.part_no, l.qty, place, l.sort, van, l.distributor_id, p.part_no as own,
             private.part_of(p.id, l.part_no, l.distributor_id) as part,
             array[private.part_name(null, coalesce(p.part_no, l.part_no)), private.part_name(null, p.part_short)] as names
      from document d
      join rn_invoice_lines l on l.invoice_id = d.id
      left join rn_products p on p.id = coalesce(l.product_id, (select id from private.product_of(l.part_no, l.distributor_id)))
    ), on_hand as (
      select van, part, sum(s.qty) as qty
      from (select distinct van, part, own, names, distributor_id from line) l
      -- Looking up a number in the catalogue takes time. So that is only done for numbers that may mean the part, and differ from its own number.
      join private.stock s on s.location_id = van and s.name = any (names)
      where s.part_no = own or private.part_of(null, s.part_no, distributor_id) = part
      group by van, part having bool_or(s.known)
    ), short as (
      select l.*, sum(l.qty) over (partition by van, part order by place, sort, id) - h.qty as by from line l join on_hand h using (van, part)
    ), rules as (
      select coalesce(max(short_van_allowance), 0) as allowed, coalesce(bool_or(allow_negative_stock), false) as below_zero
      from rn_distributor_settings where distributor_id = private.my_distributor()
    )
    select jsonb_build_object(
      'short', coalesce(jsonb_agg(jsonb_build_object('id', id, 'part', part_no, 'by', trim_scale(by)) order by place, sort, id) filter (where by > 0), '[]'),
      'allowed', max(allowed), 'stops', coalesce(bool_or(by > allowed and not below_zero), false))
    from rules left join short on true);
end $$;
