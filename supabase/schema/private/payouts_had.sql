-- What the bank has had of a week (`private.bank_had`), for the territories that the caller works. `territory_id`: the territory that the payee's
-- store is on now. `list`: stands for that territory's list as `copied_by` has copied it. `key`: stands for the payee, the kind of payout and the way
-- of payment. `payout`: as pages up to 1.2.0 read it.
create or replace function private.payouts_had(week date) returns table (territory_id uuid, copied_by uuid, list text, key text, amount numeric, payout jsonb)
language sql stable security definer set search_path = public, pg_temp as $$
  select territory_id, copied_by, row(territory_id, copied_by)::text, key, amount,
         jsonb_build_object('key', key, 'payee', person_id, 'name', name, 'deal', deal, 'amt', amount)
  from (
    select a.territory_id, copied_by, person_id, max(h.name) as name, a.name as deal, sum(amount) as amount,
           format('["%s",%s,"%s"]', person_id, coalesce(to_json(payout_type)::text, 'null'), method) as key
    from private.bank_had h join accounts a on a.id = account_id
    where a.distributor_id = (select private.my_distributor()) and private.counts_in(h.week_ending, week)
      and (a.territory_id = any ((select private.worked_territories())::uuid[]) or a.territory_id is null and (select private.is_admin()))
    group by a.id, copied_by, person_id, payout_type, method
  ) had
  where amount <> 0 $$;
