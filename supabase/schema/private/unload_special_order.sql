-- A special order whose line is gone rides on no ticket any more. If its whole ticket was discarded, it joins another one of its van that nobody has
-- pulled yet. Without such a ticket, or while somebody is just saving that one, it waits for the van's next ticket.
create or replace function private.unload_special_order() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  ticket rn_stock_docs;
begin
  update rn_special_orders set loaded_at = null where id = old.special_order_id;
  if exists (select from rn_stock_docs where id = old.stock_doc_id) then return null; end if;
  select d.* into ticket
  from rn_special_orders o
  join accounts a on a.id = o.account_id
  join rn_stock_locations v on v.territory_id = a.territory_id
  join rn_stock_docs d on d.location_id = v.id and d.kind = 'load' and d.status = 'draft'
  where o.id = old.special_order_id and d.pulled_by is null and d.verified_by is null and d.discard_requested_by is null and not private.has_moved(d.id)
  order by d.doc_date desc, d.created_at desc limit 1 for update of d skip locked;
  if found then perform private.load_special_orders(ticket, old.special_order_id); end if;
  return null;
end $$;
