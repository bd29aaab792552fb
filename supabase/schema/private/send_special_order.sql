-- Sends an arrived special order on its way to the store: onto the load ticket that is open for the store's van, or else onto a new one. If a driver
-- delivers to the store, that takes no ticket: the store gets a call, unless it has an open one. Answers null, or why the special order is on no
-- ticket.
create or replace function private.send_special_order(special uuid) returns text
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  wanted record;
  ticket rn_stock_docs;
begin
  -- The lock keeps the store on its territory until the goods are on the ticket for that territory's van.
  perform from accounts where id = (select account_id from rn_special_orders where id = special) for share;
  select o.distributor_id, o.account_id, o.qty, v.id as van into wanted
  from rn_special_orders o
  join accounts a on a.id = o.account_id
  left join rn_stock_locations v on v.territory_id = a.territory_id
  where o.id = special;
  if private.rides(special) then return null; end if;
  update rn_special_orders set loaded_at = null where id = special and loaded_at is not null;
  if private.is_driven_to(wanted.account_id) then
    perform private.open_calls(jsonb_build_array(jsonb_build_object('id', special, 'qty', wanted.qty)));
    return 'it goes out with a delivery';
  end if;
  if wanted.van is null then return 'there is no van to load it on'; end if;

  select * into ticket from rn_stock_docs
  where location_id = wanted.van and kind = 'load' and status = 'draft' and verified_by is null and discard_requested_by is null
    and not private.has_moved(id)
  order by doc_date desc, created_at desc limit 1 for update;
  if found then
    perform private.load_special_orders(ticket, special);
    return null;
  end if;
  insert into rn_stock_docs (distributor_id, location_id, counterparty_location_id, kind, status, created_by)
  select wanted.distributor_id, wanted.van, w.id, 'load', 'draft', auth.uid()
  from (select) one left join rn_stock_locations w on w.distributor_id = wanted.distributor_id and w.kind = 'warehouse' and w.active
  returning * into ticket;
  -- A trigger has put the special orders that wait for this van onto the new ticket, this one among them (`private.load_what_waits`). The notes say
  -- how many lines it was made with. `private.turndown_effect` and pages find the number by these words (`linesNoted` in `stock/load/open.ts`), so
  -- the words have to stay.
  update rn_stock_docs set notes = (select count(*) from rn_stock_doc_lines where stock_doc_id = ticket.id) || ' lines requested'
  where id = ticket.id;
  return null;
end $$;
