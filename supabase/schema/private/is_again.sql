-- Whether a document was made beside an older one of its kind, for the same goods, because the rep wanted both, and the older one isn't void. Such a
-- document doesn't count as billing what the call orders, and saves never change it.
create or replace function private.is_again(document rn_invoices) returns boolean language plpgsql stable as $$
begin
  return document.again and exists (
    select from rn_invoices o where o.visit_id = document.visit_id and o.status <> 'void' and o.created_at < document.created_at
      and (o.kind, coalesce(o.product_kind, 'product')) = (document.kind, coalesce(document.product_kind, 'product')));
end $$;
