drop table private.purchase_years;
-- What each store bought in a year on this system's documents. Each list has a value for each month: on how many calls the store bought something,
-- and what its documents of that month cost without the incentive. `all_calls` and `all_cost` include test documents. Documents up to the store's
-- last call in `rn_history_visits` don't count: those purchases are in the history of earlier years. The sums are kept, because no report could add
-- up the documents of many years in time.
create table private.purchase_years (
  account_id uuid not null,
  year integer not null,
  calls integer[] not null,
  cost numeric[] not null,
  all_calls integer[] not null,
  all_cost numeric[] not null,
  primary key (account_id, year)
);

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

-- A store's `private.purchase_years` are also added up anew when a purchase goes to another call.
create or replace trigger rn_invoices_70_purchase_update after update on rn_invoices for each row
  when ((private.is_purchase(old) or private.is_purchase(new))
    and (private.is_purchase(old), old.account_id, old.visit_id, old.doc_date, old.is_test)
      is distinct from (private.is_purchase(new), new.account_id, new.visit_id, new.doc_date, new.is_test))
  execute function private.purchase_moved();

-- Answers what the stores in the caller's reach have bought on this system's documents since their last call in `rn_history_visits`: for each store
-- and year, on how many calls of each month they bought something, and what the documents of that month cost. `p_with_test`: whether test documents
-- count, too.
create or replace function rn_report_live_months(p_with_test boolean) returns json
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce(json_agg(json_build_array(territory_id, id, name, years, s.segment) order by name, id), '[]')
  from accounts a
  join (
    select account_id, json_agg(case when p_with_test then json_build_array(year, all_calls, all_cost)
                                     else json_build_array(year, calls, cost) end order by year) as years
    from private.purchase_years
    where account_id in (select * from private.my_accounts()) and 0 < any (case when p_with_test then all_calls else calls end)
    group by account_id) y on y.account_id = a.id
  left join private.segments() s on s.account_id = a.id
  where not exists (select from rn_account_settings s where s.account_id = a.id and s.internal_kind is not null) $$;

select private.keep_purchases(account_id, year)
from (select distinct account_id, extract(year from doc_date)::integer as year from rn_invoices) d;
