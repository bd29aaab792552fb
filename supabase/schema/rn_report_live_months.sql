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
