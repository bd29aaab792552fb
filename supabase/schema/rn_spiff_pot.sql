-- What each store's people have earned and been paid in all. `paid_spiff` and `paid_oem`: how much came from each of the two incentive pots, without
-- cash. `people`: the last week in which each person was paid. The database adds this up, because a large store has 60,000 payouts a year.
create or replace view rn_spiff_pot with (security_invoker = true) as
select account_id, sum(earned) as earned, sum(paid) as paid, sum(earned - paid) as owed, max(last_paid_on) as last_paid_on,
       sum(paid_spiff) as paid_spiff, sum(paid_oem) as paid_oem,
       coalesce(jsonb_object_agg(employee_id, last_paid_on) filter (where employee_id is not null and last_paid_on is not null), '{}') as people
from (
  select l.account_id, l.employee_id, sum(l.earned) as earned, sum(l.paid) as paid,
         max(coalesce(r.week_ending, r.run_date)) filter (where l.paid > 0) as last_paid_on,
         coalesce(sum(l.paid) filter (where l.method is distinct from 'cash' and l.payout_type = 'Spiff'), 0) as paid_spiff,
         coalesce(sum(l.paid) filter (where l.method is distinct from 'cash' and l.payout_type is distinct from 'Spiff'), 0) as paid_oem
  from rn_spiff_lines l
  join rn_spiff_runs r on r.id = l.run_id
  group by l.account_id, l.employee_id
) person
group by account_id;
