-- What a line is picked short by never reaches the store, whoever picks. Other lines of paper change nothing until the call is settled.
create or replace function private.count_short_pick() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_went(visit_id) from rn_invoices where id = new.invoice_id and visit_id is not null;
  return null;
end $$;
