-- Whether a document belongs to a store. The document is locked, so that a payment for it waits if somebody is deleting it, and the other way round.
create or replace function private.is_paper_of(store uuid, document uuid) returns boolean
language sql security definer set search_path = public, pg_temp as $$
  select exists (select from rn_invoices where id = document and account_id = store for key share) $$;
