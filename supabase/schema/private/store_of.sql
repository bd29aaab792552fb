-- The store of a document. Also notes the document as the one that the act is about (`private.this_paper`).
create or replace function private.store_of(document uuid) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform set_config('fieldhand.paper', document::text, true);
  return (select account_id from rn_invoices where id = document);
end $$;
