-- Whether a document was sent to the warehouse. Row rules call this function, because Postgres would expect a subquery to take long, and would
-- prepare for that on every read.
create or replace function private.is_delivery(document uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from rn_invoices where id = document and ordered_at is not null);
end $$;
