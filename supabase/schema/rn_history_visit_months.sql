create or replace view rn_history_visit_months with (security_invoker = true) as
select territory_code, dealer_name, account_id, year, month, visits, units, cost from rn_history_months;
