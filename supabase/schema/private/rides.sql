-- Whether a special order is on a load ticket that its van hasn't received yet.
create or replace function private.rides(special uuid) returns boolean
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return exists (select from rn_stock_doc_lines l join rn_stock_docs d on d.id = l.stock_doc_id where l.special_order_id = special and d.status = 'draft');
end $$;
