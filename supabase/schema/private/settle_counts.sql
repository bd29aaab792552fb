-- A count tells what lay in a place at the moment of the count. If something moved before that, but the movement is only written or deleted
-- afterwards, it changes how much the count has found missing, and not how much there is.
create or replace function private.settle_counts() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_stock_moves c set qty = c.qty - m.qty, expected = c.expected + m.qty
  from (
    select private.count_after(occurred_at, location_id, product_id, part_no, distributor_id) as id,
           sum(case tg_op when 'INSERT' then qty else -qty end) as qty
    from moved where reason <> 'count' group by 1
  ) m
  where c.id = m.id;
  return null;
end $$;
