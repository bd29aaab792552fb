-- Books a received load: its goods come out of the warehouse onto the van, with the special orders among them.
create or replace function private.post_load() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  -- The special orders on this load. Left out are those whose store has got the part from other stock meanwhile, or has turned it down: their goods
  -- are ordinary stock.
  specials constant uuid[] := array(
    select o.id from rn_stock_doc_lines l join rn_special_orders o on o.id = l.special_order_id where l.stock_doc_id = new.id and private.is_set_aside(o));
  missed record;
begin
  -- If only some of a special order came, the rest waits in the warehouse for the van's next ticket.
  perform private.split_special_order(special_order_id, qty_received)
  from rn_stock_doc_lines where stock_doc_id = new.id and special_order_id = any (specials) and qty_received > 0;
  update rn_special_orders o set van_id = new.location_id
  from rn_stock_doc_lines l where l.stock_doc_id = new.id and l.special_order_id = o.id and o.id = any (specials) and l.qty_received > 0;
  perform private.open_calls((
    select coalesce(jsonb_agg(jsonb_build_object('id', special_order_id, 'qty', qty_received)), '[]')
    from rn_stock_doc_lines where stock_doc_id = new.id and special_order_id = any (specials) and qty_received > 0));

  -- Special orders of which the van got nothing. If no quantity was entered (`is_unseen`), the line came onto the ticket while that was being signed:
  -- so the goods go onto another ticket now. If 0 was entered, they weren't there, and wait in the warehouse for the van's next ticket.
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

  -- Movements come last, because they lock the van and the warehouse: somebody who waits for one of these may hold a row that is changed above.
  -- A device may have written the van's movements itself when the load was received.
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
