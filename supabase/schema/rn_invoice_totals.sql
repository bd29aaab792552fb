-- What each document comes to. These sums are stored, because reports add up tens of thousands of documents. They have a table of their own, because
-- more people may read a document than its prices.
create table rn_invoice_totals (
  invoice_id uuid not null references rn_invoices on delete cascade primary key,
  distributor_id uuid not null references distributors,
  account_id uuid not null,
  amount numeric,
  net_amount numeric,
  incentive_amount numeric,
  qty numeric,
  lines integer not null default 0,
  unpriced integer not null default 0,
  -- Copied from the document, so that reports can read the few weeks that they need out of hundreds of thousands of documents.
  week_ending date
);
alter table rn_invoice_totals enable row level security;

create policy reads on rn_invoice_totals for select using (distributor_id = (select private.my_distributor()) and (
      account_id = (select private.this_store()) or case (select private.reach())
        when 'every store' then true
        when 'stores' then account_id in (select * from private.worked_accounts())
        when 'own stores' then invoice_id in (select * from private.own_papers())
        else (select private.makes_deliveries() and private.sees_prices()) and private.is_delivery(invoice_id) end));

create index on rn_invoice_totals (distributor_id, week_ending);

-- Trigger that has a store's `private.purchase_years` added up anew when the cost of one of its purchases changes.
create trigger rn_invoice_totals_30_purchase after update on rn_invoice_totals for each row
  when (old.net_amount is distinct from new.net_amount) execute function private.purchase_priced();
