-- Adds up anew what a store bought in a year, month by month (`private.purchase_years`). A call that several documents bill counts in the month of the
-- first one. A document without a call counts as one.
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
  select store, in_year, array_agg(coalesce(calls, 0) order by n), array_agg(coalesce(cost, 0) order by n),
         array_agg(coalesce(all_calls, 0) order by n), array_agg(coalesce(all_cost, 0) order by n)
  from generate_series(1, 12) n
  left join (
    select extract(month from doc_date) as n, count(*) filter (where nth = 1 and not is_test)::integer as calls,
           sum(net_amount) filter (where not is_test) as cost, count(*) filter (where nth_of_all = 1)::integer as all_calls, sum(net_amount) as all_cost
    from (
      -- `nth`: which of its call's documents it is, among the test documents or among the others. `nth_of_all`: among all of them.
      select doc_date, is_test, net_amount, row_number() over (partition by coalesce(visit_id, id), is_test order by doc_date, id) as nth,
             row_number() over (partition by coalesce(visit_id, id) order by doc_date, id) as nth_of_all
      from rn_invoices i join rn_invoice_totals t on t.invoice_id = i.id
      where i.account_id = store and doc_date between greatest(make_date(in_year, 1, 1), called + 1) and make_date(in_year, 12, 31)
        and private.is_purchase(i)) d
    group by 1) m using (n)
  having sum(all_calls) > 0;
end $$;
