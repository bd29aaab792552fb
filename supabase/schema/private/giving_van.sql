-- The van that a document's goods come from. While the document isn't signed, that is the van of the store's territory. A signed document names the
-- territory itself, because the store may be in another one by now.
create or replace function private.giving_van(document rn_invoices) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return (
    select id from rn_stock_locations where active and territory_id = case
      when document.signature is not null or document.signed_on_paper then document.territory_id
      else (select territory_id from accounts where id = document.account_id) end);
end $$;
