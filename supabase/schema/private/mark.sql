-- The mark of a document as it is now. When somebody signs, the page sends the mark of what it has shown. If the two differ, the document has changed
-- since, and isn't signed. The mark is sealed, because drivers sign for prices that they may not read, and could find them out from a plain hash.
create or replace function private.mark(document rn_invoices) returns text
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.sealed(
    concat_ws(' ', private.signed_for(document), document.status, extract(epoch from document.signed_at), document.signature_clears));
end $$;
