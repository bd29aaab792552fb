-- Adds up anew what a store bought in a year, month by month (`private.purchase_years`).
create or replace function private.keep_purchases(store uuid, in_year integer) returns void language plpgsql as $$
declare
  -- The day of the store's last call in the history of earlier years. What it bought until then is counted there, so documents count here from the
  -- next day on. Most calls in the history name only a dealer: `rn_history_months` tells which dealer is this store.
  called date := (
    select max(visit_date) from (
      select max(visit_date) as visit_date from rn_history_visits where account_id = store
      union all
      select v.visit_date from rn_history_visits v
      join (select distinct distributor_id, territory_code, dealer_name from rn_history_months where account_id = store) d
        using (distributor_id, dealer_name)
      where coalesce(v.territory_code, '') = coalesce(d.territory_code, '')) c);
begin
  delete from private.purchase_years where account_id = store and year = in_year;
  insert into private.purchase_years
  select store, in_year, array_agg(coalesce(documents, 0) order by n), array_agg(coalesce(cost, 0) order by n),
         array_agg(coalesce(all_documents, 0) order by n), array_agg(coalesce(all_cost, 0) order by n)
  from generate_series(1, 12) n
  left join (
    select extract(month from doc_date) as n, count(*) filter (where not is_test)::integer as documents,
           sum(net_amount) filter (where not is_test) as cost, count(*)::integer as all_documents, sum(net_amount) as all_cost
    from rn_invoices i join rn_invoice_totals t on t.invoice_id = i.id
    where i.account_id = store and doc_date between greatest(make_date(in_year, 1, 1), called + 1) and make_date(in_year, 12, 31)
      and private.is_purchase(i)
    group by 1) m using (n)
  having sum(all_documents) > 0;
end $$;
