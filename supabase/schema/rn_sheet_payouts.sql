-- Payouts, each with the week on whose check-in sheet it stands (`week_ending`), and the one that it was saved for (`paid_week`).
create or replace view rn_sheet_payouts with (security_invoker = true) as
select l.id, r.account_id, r.week_ending, r.week_ending as paid_week, run_id, employee_id, payee_name, payout_type, method, colour, qty, paid,
       claimed_on, list_week
from rn_spiff_runs r
join rn_spiff_lines l on l.run_id = r.id
where claim_week is null
union all
select l.id, l.account_id, claim_week, r.week_ending, run_id, employee_id, payee_name, payout_type, method, colour, qty, paid, claimed_on, list_week
from rn_spiff_lines l
join rn_spiff_runs r on r.id = l.run_id
where claim_week is not null;
