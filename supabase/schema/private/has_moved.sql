create or replace function private.has_moved(doc uuid) returns boolean
language sql stable security definer set search_path = public, pg_temp as $$
  select exists (select from rn_stock_moves where stock_doc_id = doc) $$;
