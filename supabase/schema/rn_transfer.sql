-- A transfer as its sheet shows it, with its lines, both vans and the people who have signed. Null if this login can't read it.
create or replace function rn_transfer(p_id uuid) returns jsonb language sql stable as $$
  select jsonb_build_object(
    'doc', d,
    'lines', (select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_stock_doc_lines l where stock_doc_id = d.id),
    'from', (select name from rn_stock_locations where id = d.location_id),
    'to', (select name from rn_stock_locations where id = d.counterparty_location_id),
    'sender', rn_person_name(d.sent_by), 'receiver', rn_person_name(d.received_by))
  from rn_stock_docs d where id = p_id and kind = 'transfer' $$;
