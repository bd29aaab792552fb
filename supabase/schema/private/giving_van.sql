-- Unsigned paper is given by the van of its store's territory, signed paper by the one that it was signed for.
create or replace function private.giving_van(document rn_invoices) returns uuid
language plpgsql stable security definer set search_path = public, pg_temp as $$
begin
  return (
    select id from rn_stock_locations where active and territory_id = case
      when document.signature is not null or document.signed_on_paper then document.territory_id
      else (select territory_id from accounts where id = document.account_id) end);
end $$;
