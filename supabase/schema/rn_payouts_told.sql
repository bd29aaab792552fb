-- Who has copied a week's payouts for the bank, and when: in all territories that the caller works, or in one. Only people know whether the bank has
-- had such a copy.
-- A row without `name` stands for a whole list. If any copy has another amount for somebody than is due now, or if the payout went with another list,
-- each copy has a row about this person:
--   is_here  whether this very list was copied. If not, the payout went with that of another territory or, with a `list_week`, of another week
--   was      what the person gets by this copy
--   earlier  what the person got by an earlier copy of the same list, if that was more
--   now      what is due now, if `is_here`
-- A row about a person also has the `payout` that it is about: the person's id, the type of incentive and the way of payment.
create or replace function rn_payouts_told(p_week date, p_territory uuid default null) returns jsonb
language sql stable security definer set search_path = public, pg_temp as $$
  with store as materialized (
    select id, name, territory_id from accounts
    where distributor_id = (select private.my_distributor()) and (p_territory is null or territory_id = p_territory)
      and (territory_id = any ((select private.worked_territories())::uuid[]) or territory_id is null and (select private.is_admin()))
  ), copy as materialized (
    select territory_id, copied_by, copied_at from rn_payout_copies
    where distributor_id = (select private.my_distributor()) and week_ending = p_week
  ), side as (
    select copied_by, true as is_here, copied_at, null::date as list_week, r.account_id, e.id as person_id, payout_type, method, e.name, 0 as was,
           0 as most, paid as now
    from copy join store s on s.territory_id is not distinct from copy.territory_id join rn_spiff_runs r on r.account_id = s.id
    join rn_spiff_lines l on run_id = r.id join rn_account_employees e on e.id = l.employee_id
    -- People without a card number are on no copy.
    where private.counts_in(r.week_ending, p_week) and method in ('card', 'check') and private.has_card(account_number)
    union all
    select h.copied_by, c.copied_at is not null, coalesce(c.copied_at, h.copied_at), case when c.copied_at is null then nullif(list_week, week_ending) end,
           account_id, person_id, payout_type, method, h.name, case when c.copied_at is null or list_week is distinct from week_ending then amount else 0 end,
           amount, 0
    from private.bank_had h join store s on s.id = account_id
    left join copy c on (c.territory_id, c.copied_by) is not distinct from (s.territory_id, h.copied_by)
    where private.counts_in(week_ending, p_week) and amount <> 0
  ), had as materialized (
    select copied_by, is_here, copied_at, list_week, account_id, person_id, payout_type, method, max(name) as name, sum(was) as was,
           sum(most) as most, sum(now) as now
    from side group by 1, 2, 3, 4, 5, 6, 7, 8
  ), told as (
    select copied_by, is_here, copied_at, list_week, s.territory_id, s.name as store, account_id, h.name,
           jsonb_build_array(person_id, payout_type, method) as payout, was, case when most > was then most end as earlier, now
    from (select *, bool_or(not is_here or was <> now) over (partition by person_id, payout_type, method) as is_other from had) h
    join store s on s.id = account_id where is_other
    union all
    select distinct copied_by, true, copied_at, null::date, s.territory_id, null, null::uuid, null, null::jsonb, null::numeric, null::numeric, null::numeric
    from had join store s on s.id = account_id where is_here
  ), copier as materialized (
    select id, rn_person_name(id) as name from (select distinct copied_by as id from told) c
  )
  select coalesce(jsonb_agg(jsonb_build_object(
    'by', c.name, 'is_own', copied_by is not distinct from auth.uid(), 'at', copied_at, 'is_here', is_here, 'list_week', list_week,
    'territory_id', territory_id, 'name', t.name, 'account_id', account_id, 'payout', payout, 'was', was, 'earlier', earlier, 'now', now)
    order by copied_at, store, t.name, territory_id, c.id), '[]')
  from told t join copier c on c.id is not distinct from copied_by $$;
