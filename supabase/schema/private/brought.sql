-- How many units (`goes`) of each of these special orders the lines of a document bring. If there are too few for all, the orders that arrived first
-- are filled first. `document` may also be a transfer between vans.
create or replace function private.brought(document uuid, specials uuid[]) returns table (id uuid, qty numeric, goes numeric)
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return query
  with line as (
    select private.part_of(l.product_id, l.part_no, l.distributor_id) as part, l.qty from rn_invoice_lines l where invoice_id = document
    union all
    select private.part_of(l.product_id, l.part_no, l.distributor_id), l.qty_requested from rn_stock_doc_lines l where stock_doc_id = document
  )
  select o.id, o.qty, greatest(0, least(o.qty, coalesce((select sum(l.qty) from line l where l.part = o.part), 0) - o.before))
  from (
    select s.id, s.qty, p.part, sum(s.qty) over (partition by p.part order by s.fulfilled_at, s.id) - s.qty as before
    from rn_special_orders s cross join lateral (select private.part_of(s.product_id, s.part_no, s.distributor_id) as part) p
    where s.id = any (specials)
  ) o;
end $$;
