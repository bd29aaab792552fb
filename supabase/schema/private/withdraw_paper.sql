-- Withdraws a document that bills nothing any more. It becomes void, so money that was taken for it waits for the store's next invoice. The person
-- who made it is told, unless that is the person who is saving now. A document that has no number yet was made in this very request, and is deleted.
create or replace function private.withdraw_paper(paper rn_invoices) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if paper.document_no = paper.id::text then
    delete from rn_invoices where id = paper.id;
  else
    update rn_invoices set status = 'void', unread_by = nullif(raised_by, auth.uid()) where id = paper.id;
  end if;
end $$;
