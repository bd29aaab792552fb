-- Paper that bills nothing any more stays on file, its money is offered to the next, and whoever raised it is told. What was made just now, without
-- a number yet, leaves no trace.
create or replace function private.withdraw_paper(paper rn_invoices) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  if paper.document_no = paper.id::text then
    delete from rn_invoices where id = paper.id;
  else
    update rn_invoices set status = 'void', unread_by = nullif(raised_by, auth.uid()) where id = paper.id;
  end if;
end $$;
