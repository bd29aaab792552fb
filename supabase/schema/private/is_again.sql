-- Made a second time by consent: neither counted nor rewritten while older paper of its kind stands.
create or replace function private.is_again(document rn_invoices) returns boolean language plpgsql stable as $$
begin
  return document.again and exists (
    select from rn_invoices o where o.visit_id = document.visit_id and o.status <> 'void' and o.created_at < document.created_at
      and (o.kind, coalesce(o.product_kind, 'product')) = (document.kind, coalesce(document.product_kind, 'product')));
end $$;
