-- Writes on each line of a call what the store got (`delivered`), or null if that is just what was ordered. For a finished call with paper, it is
-- what the paper brought. Otherwise it is the order, less what was picked short or only requested as a special order, but at least what the paper
-- bills.
create or replace function private.count_what_went(call uuid) returns void
language plpgsql security definer set search_path = public, pg_temp set plan_cache_mode = force_generic_plan as $$
declare
  is_over constant boolean := exists (select from rn_visits where id = call and status = 'complete') and exists (select from rn_invoices where visit_id = call);
begin
  with line as materialized (
    select id, part, coalesce(ordered, 0) as ordered, row_number() over (partition by part order by sort, id) as nth
    from (select *, private.part_of(product_id, part_no, distributor_id) as part from rn_visit_lines where visit_id = call) l
  ), goods as materialized (
    -- A document may name a line of the call that a later save has replaced. Then its goods count for the call's first line with the same part.
    select v.id as line, case when v.id is null then private.part_of(l.product_id, l.part_no, l.distributor_id) end as part,
      l.qty as came, coalesce(l.qty_asked, l.qty) - l.qty as missing
    from rn_invoices i join rn_invoice_lines l on l.invoice_id = i.id left join line v on v.id = l.visit_line_id
    where i.visit_id = call and i.status <> 'void'
    union all
    select null, private.part_of(product_id, part_no, distributor_id), 0, qty from rn_special_orders where visit_id = call
  )
  update rn_visit_lines v set delivered = nullif(s.went, s.ordered)
  from (
    select id, ordered, case when is_over then came when ordered < 0 then least(came, ordered) else greatest(came, ordered - missing) end as went
    from (
      select l.id, l.ordered, coalesce(sum(came), 0) as came, coalesce(sum(missing), 0) as missing
      from line l left join goods g on g.line = l.id or g.part = l.part and l.nth = 1
      group by l.id, l.ordered) l) s
  where v.id = s.id and v.delivered is distinct from nullif(s.went, s.ordered);
end $$;
