-- Whether a document is a purchase of products that was signed and handed over. Machines and promotions don't count.
create or replace function private.is_purchase(document rn_invoices) returns boolean language sql immutable parallel safe as $$
  select document.kind = 'product' and (document.product_kind is null or document.product_kind = 'product')
    and (document.signed_at is not null or document.signed_on_paper) and document.delivered_at is not null
    and document.status <> 'void' and document.voided_at is null $$;
