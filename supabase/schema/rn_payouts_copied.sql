-- Notes that the caller has copied a week's payouts for the bank. `p_lists`: for each list its `territory_id`, which is null for stores without a
-- territory, and the `total` that the page showed. Refuses if a total has changed since.
-- If an earlier copy by the same person had more for somebody than this one, the difference is kept, too: the bank may have had that copy.
create or replace function rn_payouts_copied(p_week date, p_lists jsonb) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  places constant uuid[] := array(
    select distinct (list ->> 'territory_id')::uuid from jsonb_array_elements(p_lists) list where list ->> 'territory_id' is not null or private.is_admin());
  is_changed boolean;
begin
  perform private.check((place = any (private.worked_territories())) is not false, 'That territory is outside your reach.') from unnest(places) place;
  delete from rn_payout_copies where distributor_id = private.my_distributor() and week_ending = p_week and copied_by is null
    and array_position(places, territory_id) is not null;
  -- If the same person copies a list twice at once, the second request waits here.
  insert into rn_payout_copies (distributor_id, territory_id, week_ending, copied_by)
  select private.my_distributor(), place, p_week, auth.uid() from unnest(places) place
  on conflict (distributor_id, territory_id, week_ending, copied_by) do update set copied_at = now();

  with had as (
    delete from private.bank_had h using accounts a
    where a.id = account_id and a.distributor_id = private.my_distributor() and array_position(places, a.territory_id) is not null
      and private.counts_in(h.week_ending, p_week) and coalesce(copied_by, auth.uid()) = auth.uid()
    returning h.*
  ), payout as materialized (
    select a.territory_id, l.employee_id as person_id, payout_type, method, paid
    from rn_spiff_runs r join rn_spiff_lines l on run_id = r.id join accounts a on a.id = r.account_id
    where r.distributor_id = private.my_distributor() and private.counts_in(r.week_ending, p_week) and method in ('card', 'check')
      and array_position(places, a.territory_id) is not null
  ), noted as (
    insert into private.bank_had (copied_by, person_id, name, account_id, week_ending, payout_type, method, amount)
    select auth.uid(), e.id, e.name, e.account_id, p_week, payout_type, method, sum(paid) from payout join rn_account_employees e on e.id = person_id
    where private.has_card(account_number)
    group by e.id, payout_type, method
    returning person_id, payout_type, method, amount as now
  ), more as (
    insert into private.bank_had (copied_by, copied_at, list_week, person_id, name, account_id, week_ending, payout_type, method, amount)
    select h.copied_by, max(copied_at), p_week, h.person_id, max(name), account_id, p_week, h.payout_type, h.method, sum(amount) - coalesce(now, 0)
    from had h left join noted n on n.person_id = h.person_id and (n.payout_type, n.method) is not distinct from (h.payout_type, h.method)
    group by h.copied_by, h.person_id, account_id, h.payout_type, h.method, now having sum(amount) > coalesce(now, 0)
  ), list as (select territory_id, sum(paid) as total from payout group by 1)
  select exists (
    -- The total for stores on no territory isn't compared: a page also counts stores there whose territory is newer than the page.
    select from jsonb_to_recordset(p_lists) as seen (territory_id uuid, total numeric) left join list using (territory_id)
    where territory_id = any (places) and seen.total <> coalesce(list.total, 0)) into is_changed;
  perform private.check(not is_changed, 'The payouts have changed since they were read. Look at them as they are now, and copy again.');
end $$;
