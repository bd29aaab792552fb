create or replace function private.keep_committed_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_invoices where visit_id = old.id and status in ('ordered', 'issued', 'signed')),
    'This visit has a submitted or signed document, so it cannot be deleted. Void the document first.');
  -- Special orders that were requested on this call are deleted with it, unless somebody has decided about them.
  delete from rn_special_orders where visit_id = old.id and status = 'requested';
  return old;
end $$;
