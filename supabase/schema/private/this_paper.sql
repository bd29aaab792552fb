-- The document that an act is about; null if there is none. The row rule `prices` of `rn_invoices` lets the act read it even for drivers who may not
-- see prices: what the act answers leaves these out. `private.store_of` notes the document, because each act on one asks for its store first.
create or replace function private.this_paper() returns uuid language sql stable parallel safe as $$
  select nullif(current_setting('fieldhand.paper', true), '')::uuid $$;
