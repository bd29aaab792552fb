-- A load puts its goods on the van, and the special orders among them.
create or replace function private.post_load() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  -- Whoever has served a store with his own meanwhile has it back by this: that is stock like any other.
  specials constant uuid[] := array(
    select o.id from rn_stock_doc_lines l join rn_special_orders o on o.id = l.special_order_id where l.stock_doc_id = new.id and private.is_set_aside(o));
  missed record;
begin
  -- Of one that came short the rest waits in the warehouse, for the van's next ticket.
  perform private.split_special_order(special_order_id, qty_received)
  from rn_stock_doc_lines where stock_doc_id = new.id and special_order_id = any (specials) and qty_received > 0;
  update rn_special_orders o set van_id = new.location_id
  from rn_stock_doc_lines l where l.stock_doc_id = new.id and l.special_order_id = o.id and o.id = any (specials) and l.qty_received > 0;
  perform private.open_calls((
    select coalesce(jsonb_agg(jsonb_build_object('id', special_order_id, 'qty', qty_received)), '[]')
    from rn_stock_doc_lines where stock_doc_id = new.id and special_order_id = any (specials) and qty_received > 0));

  -- A special order of which nobody has said anything came onto the ticket while it was being signed. One that was not there waits in the
  -- warehouse for the van's next ticket.
  for missed in
    select special_order_id as id, qty_received is null as is_unseen from rn_stock_doc_lines
    where stock_doc_id = new.id and special_order_id = any (specials) and coalesce(qty_received, 0) <= 0
    order by is_unseen
  loop
    if missed.is_unseen then
      perform private.send_special_order(missed.id);
    else
      update rn_special_orders set loaded_at = null where id = missed.id;
    end if;
  end loop;

  -- Stock moves last: nobody who waits for a van or the warehouse may have what is still wanted here.
  -- A rep's receipt has written its own movements by now; a verify has not.
  if not private.has_moved(new.id) then
    insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
    select distributor_id, new.location_id, product_id, part_no, qty_received, 'load', new.id, auth.uid()
    from rn_stock_doc_lines where stock_doc_id = new.id and qty_received > 0 order by sort;
  end if;
  -- What the van takes on, the warehouse gives.
  insert into rn_stock_moves (distributor_id, location_id, product_id, part_no, qty, reason, stock_doc_id, created_by)
  select distributor_id, new.counterparty_location_id, product_id, part_no, -qty, 'load', new.id, created_by
  from rn_stock_moves where stock_doc_id = new.id and new.counterparty_location_id is not null;
  return null;
end $$;
