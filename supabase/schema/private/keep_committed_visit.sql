create or replace function private.keep_committed_visit() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_invoices where visit_id = old.id and status in ('ordered', 'issued', 'signed')),
    'This visit has a submitted or signed document, so it cannot be deleted. Void the document first.');
  -- What nobody has decided yet is wanted by nobody any more.
  delete from rn_special_orders where visit_id = old.id and status = 'requested';
  return old;
end $$;
