-- A week's payouts, each with the person who gets it, and all stores that the caller may read, in one answer. `p_from` and `p_to`: the first and the
-- last day under which payouts of the week are filed.
create or replace function rn_payouts(p_from date, p_to date) returns json
language plpgsql stable set plan_cache_mode = force_custom_plan as $$
begin
  return (
    with payout as (
      select l.id, l.account_id, l.run_id, l.employee_id, l.payee_name, l.payout_type, l.method, l.colour, l.qty, l.paid,
             l.list_week, json_build_object('week_ending', case when method = 'cash' then l.week_ending else paid_week end) as rn_spiff_runs,
             e.person as rn_account_employees
      from rn_sheet_payouts l
      left join lateral (
        select to_json(p) as person
        from (select account_number, employee_id, address, city, state, postal_code, created_at, source, email, phone, dob
              from rn_account_employees where id = l.employee_id) p) e on true
      -- Cash counts in the week on whose check-in sheet it stands. The bank's list has all others in the week that they were saved for.
      where method = 'cash' and l.week_ending between p_from and p_to or method is distinct from 'cash' and paid_week between p_from and p_to
    )
    select json_build_object(
      'accounts', (select coalesce(json_agg(a order by name, id), '[]') from (
        select id, name, archived_at, territory_id from accounts where distributor_id = private.my_distributor()) a),
      'lines', (select coalesce(json_agg(payout order by payee_name, id), '[]') from payout)));
end $$;
