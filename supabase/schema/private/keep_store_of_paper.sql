-- A call with paper can't move to another store, because its documents name the store, too.
create or replace function private.keep_store_of_paper() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(not exists (select from rn_invoices where visit_id = old.id and status <> 'void'),
    'This visit has a document, so it stays with its store. Void the document first.');
  return new;
end $$;
