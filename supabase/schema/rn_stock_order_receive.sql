-- Receives a stock order. In one step, what arrived goes into the warehouse's stock, and the special orders that were bought with it go onto the load
-- tickets of their vans. Answers what arrived, and which special orders were loaded or skipped. Sent again by the same login, it changes nothing and
-- answers the same; `otherwise` then tells whether other figures were sent.
--   p_received  how many units of each line arrived. Without it, nothing is received: the answer is what this login has received before, or null
--               while the order still waits
create or replace function rn_stock_order_receive(p_doc uuid, p_received jsonb default null) returns jsonb
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  mine uuid := private.my_distributor();
  doc rn_stock_docs;
  arrived jsonb;
  special record;
  said jsonb;
  why text;
  loaded jsonb := '[]';
  skipped jsonb := '[]';
begin
  perform private.hold();
  perform private.check(private.is_admin() or private.my_role() = 'warehouse_manager', 'Receiving a stock order is the warehouse''s.');
  select * into doc from rn_stock_docs where id = p_doc and distributor_id = mine and kind = 'order' for update;
  select r.said into said from private.stock_order_receipts r where stock_doc_id = doc.id and received_by = auth.uid();
  if found then
    return said || jsonb_build_object('otherwise', exists (
      select from rn_stock_doc_lines l join jsonb_to_recordset(p_received) r (id uuid, qty numeric) using (id)
      where stock_doc_id = doc.id and round(qty, 3) is distinct from qty_received));
  end if;
  perform private.check(doc.status = 'draft', 'That order has already been received.');
  if p_received is null then return null; end if;
  perform private.check((
    select count(*) = count(distinct l.id) and coalesce(bool_and((r.qty >= 0 and r.qty < 'Infinity') is true), true)
    from jsonb_to_recordset(p_received) r (id uuid, qty numeric)
    left join rn_stock_doc_lines l on l.id = r.id and l.stock_doc_id = doc.id),
    'These figures do not fit the order.');

  update rn_stock_doc_lines l
  set qty_received = coalesce((select qty from jsonb_to_recordset(p_received) r (id uuid, qty numeric) where r.id = l.id), 0)
  where stock_doc_id = doc.id;
  update rn_stock_docs set status = 'posted', posted_at = now() where id = doc.id;

  -- `arrived`: for each part, how many units can fill special orders. These are the ones that arrived, and those that the warehouse had free before.
  perform private.lock_shelf(mine);
  select jsonb_object_agg(part, qty + greatest(0, private.free_stock(doc.location_id, part, mine))) into arrived
  from (
    select private.part_of(product_id, part_no, mine) as part, sum(qty_received) as qty
    from rn_stock_doc_lines where stock_doc_id = doc.id group by part
  ) a;

  for special in
    select o.id, o.qty, o.part_no, a.name as account, private.part_of(o.product_id, o.part_no, mine) as part
    from rn_special_orders o
    join accounts a on a.id = o.account_id
    where o.stock_order_id = doc.id and o.status = 'approved'
    order by o.requested_at, o.id
    for update of o
  loop
    said := jsonb_build_object('qty', special.qty, 'part', special.part_no, 'account', special.account);
    if coalesce((arrived ->> special.part)::numeric, 0) < special.qty then
      update rn_special_orders set stock_order_id = null where id = special.id;
      skipped := skipped || (said || jsonb_build_object('why', coalesce(
        'only ' || trim_scale(nullif(greatest(0, (arrived ->> special.part)::numeric), 0)) || ' of it are there', 'it did not arrive')));
      continue;
    end if;
    arrived := arrived || jsonb_build_object(special.part, (arrived ->> special.part)::numeric - special.qty);
    -- With this time, a trigger sets the status to `fulfilled` (`private.request_stamp`).
    update rn_special_orders set fulfilled_at = now(), fulfilled_by = auth.uid() where id = special.id;
    why := private.send_special_order(special.id);
    if why is null then loaded := loaded || said; else skipped := skipped || (said || jsonb_build_object('why', why)); end if;
  end loop;
  -- Stock is moved last, after the load tickets were locked, as when a load is posted. Otherwise the two could wait for each other.
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
  select mine, doc.location_id, product_id, part_no, qty_received, 'purchase', doc.id, auth.uid()
  from rn_stock_doc_lines where stock_doc_id = doc.id and qty_received > 0 order by sort;
  select jsonb_build_object('lines', count(*), 'units', coalesce(sum(qty_received), 0), 'loaded', loaded, 'skipped', skipped) into said
  from rn_stock_doc_lines where stock_doc_id = doc.id and qty_received > 0;
  insert into private.stock_order_receipts values (doc.id, auth.uid(), said);
  return said;
end $$;
