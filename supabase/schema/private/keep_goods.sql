-- If a part number is corrected, or comes to mean another product, movements under it get the number that their own product has now. So goods stay
-- with their product.
create or replace function private.keep_goods() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  numbered rn_products[];
begin
  if tg_op = 'INSERT' then numbered := array(select p from written p);
  else
    numbered := array(select p from written n join was w using (id), lateral (values (n), (w)) v (p)
                      where (n.part_no, n.part_short) is distinct from (w.part_no, w.part_short));
  end if;
  update rn_stock_moves m set part_no = p.part_no
  from (
    select s.location_id, s.part_no, (select id from private.product_of(s.part_no, l.distributor_id)) as meant
    from private.stock s join rn_stock_locations l on l.id = s.location_id
    where (l.distributor_id, s.name) in (
      select distributor_id, private.part_name(null, number) from unnest(numbered), lateral (values (part_no), (part_short)) v (number))
  ) s, rn_products p
  where (m.location_id, m.part_no) = (s.location_id, s.part_no) and p.id = m.product_id and p.id is distinct from s.meant and p.part_no <> m.part_no;
  return null;
end $$;
