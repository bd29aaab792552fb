-- Trigger that has a store's `private.purchase_years` added up anew when the cost of one of its purchases changes.
create or replace function private.purchase_priced() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into private.due_sums (account_id, year, what)
  select account_id, extract(year from doc_date)::integer, 'purchases' from rn_invoices i where id = new.invoice_id and private.is_purchase(i)
  on conflict do nothing;
  return null;
end $$;
