-- Places a stock order: writes it with its lines, and notes on the special orders `p_specials` that it buys their goods. Sent again after a lost
-- answer, it places no second order. `p_waiting`: the stock orders that the person has seen waiting to arrive. If there is another one, this is
-- refused, because somebody may just have ordered for the same needs.
create or replace function rn_stock_order_place(
  p_notes text, p_lines jsonb, p_specials uuid[], p_id uuid default gen_random_uuid(), p_waiting uuid[] default null) returns uuid
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  mine uuid := private.my_distributor();
  warehouse uuid := (select id from rn_stock_locations where distributor_id = mine and kind = 'warehouse' and active);
  placed uuid;
  riding integer;
begin
  perform private.hold();
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  perform private.check(warehouse is not null, 'No warehouse stock location is set up, so there is nowhere to receive an order.');
  perform private.check((
    select bool_and((qty > 0 and qty < 'Infinity' and part_no ~ '\S') is true)
    from jsonb_to_recordset(p_lines) l (part_no text, qty numeric)),
    'Nothing is on this order.');

  -- This lock comes before those on special orders, as in `private.fill_from_shelf`. Otherwise two transactions could wait for each other.
  perform private.lock_shelf(mine);
  insert into rn_stock_docs (id, distributor_id, location_id, kind, status, notes, created_by)
  values (p_id, mine, warehouse, 'order', 'draft', p_notes, auth.uid()) on conflict (id) do nothing returning id into placed;
  if placed is null then
    perform private.check((
      select array_agg(array[part_no, qty_requested::text] order by sort) from rn_stock_doc_lines where stock_doc_id = p_id) = (
      select array_agg(array[part_no, qty::numeric(12,3)::text] order by nth)
      from rows from (jsonb_to_recordset(p_lines) as (part_no text, qty numeric)) with ordinality l (part_no, qty, nth)),
      'An earlier press has placed this order, as it stood then.');
    return (select id from rn_stock_docs where id = p_id and created_by = auth.uid());
  end if;
  perform private.check(not exists (
    select from rn_stock_docs where distributor_id = mine and kind = 'order' and status = 'draft' and id <> placed and id <> all (p_waiting)),
    'Another stock order was placed meanwhile. Look at what is waiting to arrive, then press again.');
  insert into rn_stock_doc_lines (distributor_id, stock_doc_id, product_id, part_no, qty_requested, sort)
  select mine, placed, p.id, l.part_no, l.qty, l.nth - 1
  from rows from (jsonb_to_recordset(p_lines) as (part_no text, product_id uuid, qty numeric)) with ordinality l (part_no, product_id, qty, nth)
  left join rn_products p on p.id = l.product_id and p.distributor_id = mine;

  update rn_special_orders set stock_order_id = placed
  where id = any (p_specials) and distributor_id = mine and status = 'approved' and stock_order_id is null;
  get diagnostics riding = row_count;
  perform private.check(riding = (select count(distinct id) from unnest(p_specials) id),
    'A special order on this list has moved on. Press Suggest again.');
  perform private.fill_from_shelf(mine);
  return placed;
end $$;
