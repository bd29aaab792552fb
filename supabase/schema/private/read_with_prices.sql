-- Adds a row rule to a table with the amounts of documents (`rows_of`). People read those of the stores that they reach, and a store's login only
-- those of signed documents. Drivers and warehouse people read those of deliveries, if they may see prices.
create or replace procedure private.read_with_prices(rows_of regclass) language plpgsql as $$
begin
  execute format($rule$
    create policy reads on %s for select using (distributor_id = (select private.my_distributor()) and (
      account_id = (select private.this_store()) or case (select private.reach())
        when 'every store' then true
        when 'stores' then account_id in (select * from private.worked_accounts())
        when 'own stores' then invoice_id in (select * from private.own_papers())
        else (select private.makes_deliveries() and private.sees_prices()) and private.is_delivery(invoice_id) end)) $rule$, rows_of);
end $$;
