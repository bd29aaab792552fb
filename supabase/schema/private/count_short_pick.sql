-- Trigger that counts again what a store got when a line of its document was picked short, because the missing goods never reach it. For all
-- other lines, `private.settle_call` does that.
create or replace function private.count_short_pick() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_went(visit_id) from rn_invoices where id = new.invoice_id and visit_id is not null;
  return null;
end $$;
