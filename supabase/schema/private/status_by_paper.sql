-- The status that a call has by its paper: `complete` if all documents are signed and the call owes nothing, else `open`. Void documents don't count.
-- Null if the call has no others.
create or replace function private.status_by_paper(call uuid) returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (
    select case when bool_or(status <> 'signed') or exists (select from private.owed(call) where qty <> 0) then 'open' else 'complete' end
    from rn_invoices where visit_id = call and status <> 'void' having count(*) > 0);
end $$;
