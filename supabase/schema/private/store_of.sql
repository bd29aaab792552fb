create or replace function private.store_of(document uuid) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  perform set_config('fieldhand.paper', document::text, true);
  return (select account_id from rn_invoices where id = document);
end $$;
