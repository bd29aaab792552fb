-- Whoever signs does so for what was shown: with another mark it has changed since. Drivers sign for prices that they may not read.
create or replace function private.mark(document rn_invoices) returns text
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return private.sealed(
    concat_ws(' ', private.signed_for(document), document.status, extract(epoch from document.signed_at), document.signature_clears));
end $$;
