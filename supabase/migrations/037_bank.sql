-- What the bank was told to pay: how much, to whom and for which week. Each person who copies a week's payouts for the bank has rows of their own
-- (`rn_payouts_copied`), so that one person's copy doesn't replace another's.
-- The amounts come from the payouts in the database, not from the page. The rows stay with a store that moves to another territory, and go along with
-- payouts that are moved to another week. Otherwise these would be paid a second time there.
create table private.bank_had (
  id uuid primary key default gen_random_uuid(),
  -- Null if an early version of Fieldhand copied the list: it didn't note who did so. The next copy of the same week replaces such a row.
  copied_by uuid,
  -- No foreign key: somebody who was taken off the store's people has had the money all the same.
  person_id uuid not null,
  name text not null,
  account_id uuid not null references accounts on delete cascade,
  week_ending date not null,
  payout_type text,
  method text not null,
  amount numeric not null
);
create index on private.bank_had (week_ending, person_id);
create index on private.bank_had (account_id);

-- Takes over the lists that pages have sent until now. Nobody had checked them, so payouts that don't fit are left out.
insert into private.bank_had (person_id, name, account_id, week_ending, payout_type, method, amount)
select e.id, e.name, e.account_id, week_ending, key[1], key[2], (p ->> 'amt')::numeric
from rn_payout_copies c cross join jsonb_path_query(payouts, '$[*]') p
cross join regexp_match(p ->> 'key', '^\["[^"]*",(?:"([^"]*)"|null),"(card|check)"\]$') key
join rn_account_employees e on e.id::text = p ->> 'payee' and e.distributor_id = c.distributor_id
where key is not null and jsonb_typeof(p -> 'amt') = 'number';

-- Several people can now copy the same list for the bank, each with a row of their own. Nobody reads the column `payouts` any more.
alter table rn_payout_copies alter payouts drop not null, add copied_by uuid,
  drop constraint rn_payout_copies_distributor_id_territory_id_week_ending_key,
  add unique nulls not distinct (distributor_id, territory_id, week_ending, copied_by);
call private.guard_figures('rn_payout_copies');

drop function private.payouts_had(date);

-- What the bank has had of a week (`private.bank_had`), for the territories that the caller works. `territory_id`: the territory that the payee's
-- store is on now. `list`: stands for that territory's list as `copied_by` has copied it. `key`: stands for the payee, the kind of payout and the way
-- of payment. `payout`: as pages up to 1.2.0 read it.
create function private.payouts_had(week date) returns table (territory_id uuid, copied_by uuid, list text, key text, amount numeric, payout jsonb)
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

-- What the bank has had of a week, by territory. Only pages up to 1.2.0 ask for it.
-- A row with `copied` has the territory's own list: as the caller has copied it or, if the caller hasn't, as the first person did. A row without
-- `copied` has payouts of the territory that went with another list, for instance because their store has moved since. Those that the caller's copy
-- of the territory's own list has, too, are left out. If several people have copied such a payout, the caller's copy counts, or else the highest
-- amount.
create or replace function rn_payouts_had(p_week date) returns table (territory_id uuid, payouts jsonb, copied boolean) language sql stable as $$
  with copy as materialized (
    select *, row(c.territory_id, copied_by)::text as list from rn_payout_copies c where week_ending = p_week
  ), told as (
    select distinct on (territory_id) territory_id, list from copy order by territory_id, copied_by is not distinct from auth.uid() desc, copied_at
  ), had as materialized (
    select *, list in (select list from copy) as is_here from private.payouts_had(p_week)
  ), other as (
    select distinct on (key) * from had h
    where not is_here and not exists (select from had own where own.key = h.key and own.copied_by = auth.uid() and own.is_here)
    order by key, copied_by is not distinct from auth.uid() desc, amount desc
  )
  select t.territory_id, coalesce(jsonb_agg(payout) filter (where key is not null), '[]'), true
  from told t left join had using (list) group by t.territory_id
  union all
  select territory_id, jsonb_agg(payout), false from other group by territory_id $$;

-- Notes that the caller has copied a week's payouts for the bank. `p_lists`: for each list its `territory_id`, which is null for stores without a
-- territory, and the `total` that the page showed. Refuses if a total has changed since.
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
  -- Copied twice at once, the second one waits here.
  insert into rn_payout_copies (distributor_id, territory_id, week_ending, copied_by)
  select private.my_distributor(), place, p_week, auth.uid() from unnest(places) place
  on conflict (distributor_id, territory_id, week_ending, copied_by) do update set copied_at = now();
  delete from private.bank_had h using accounts a
  where a.id = account_id and a.distributor_id = private.my_distributor() and array_position(places, a.territory_id) is not null
    and private.counts_in(h.week_ending, p_week) and coalesce(copied_by, auth.uid()) = auth.uid();

  with payout as materialized (
    select a.territory_id, l.employee_id as person_id, payout_type, method, paid
    from rn_spiff_runs r join rn_spiff_lines l on run_id = r.id join accounts a on a.id = r.account_id
    where r.distributor_id = private.my_distributor() and private.counts_in(r.week_ending, p_week) and method in ('card', 'check')
      and array_position(places, a.territory_id) is not null
  ), noted as (
    insert into private.bank_had (copied_by, person_id, name, account_id, week_ending, payout_type, method, amount)
    select auth.uid(), e.id, e.name, e.account_id, p_week, payout_type, method, sum(paid) from payout join rn_account_employees e on e.id = person_id
    -- The copy holds back whoever has no card.
    where account_number ~ '[1-9]' and account_number !~ '[^\d\s\u00a0\u2007\u202f-]'
    group by e.id, payout_type, method
  ), list as (select territory_id, sum(paid) as total from payout group by 1)
  select exists (
    -- A page also counts as on no territory what is on one that is newer than itself.
    select from jsonb_to_recordset(p_lists) as seen (territory_id uuid, total numeric) left join list using (territory_id)
    where territory_id = any (places) and seen.total <> coalesce(list.total, 0)) into is_changed;
  perform private.check(not is_changed, 'The payouts have changed since they were read. Look at them as they are now, and copy again.');
end $$;

-- When payouts (`lines`) are moved from the week `was` to another `week`, moves what the bank has had of them (`private.bank_had`), too. If the bank
-- has had less than all payouts of a person in the week `was`, what it has had counts first for those that stay.
create function private.bank_goes_along(store uuid, lines uuid[], was date, week date) returns void
language sql security definer set search_path = public, pg_temp as $$
  with payout as (
    select employee_id as person_id, payout_type, method, coalesce(sum(paid) filter (where id = any (lines)), 0) as goes,
           coalesce(sum(paid) filter (where id <> all (lines)), 0) as stays
    from rn_spiff_lines where run_id in (select id from private.week_runs(store, was)) group by 1, 2, 3
  ), going as (
    select h.id, least(amount, least(goes, sum(amount) over own - stays) - sum(amount) over (own order by h.id) + amount) as going
    from private.bank_had h join payout p on p.person_id = h.person_id and (p.payout_type, p.method) is not distinct from (h.payout_type, h.method)
    where private.counts_in(h.week_ending, was)
    window own as (partition by copied_by, h.person_id, h.payout_type, h.method)
  ), had as (
    update private.bank_had h set amount = amount - going from going where h.id = going.id and going > 0 returning h.*, going
  )
  insert into private.bank_had (copied_by, person_id, name, account_id, week_ending, payout_type, method, amount)
  select copied_by, person_id, name, account_id, week, payout_type, method, going from had $$;

-- As before; and what the bank has had of these payouts is moved to the other week, too.
create or replace function rn_spiff_move(p_run uuid, p_seen timestamptz, p_lines uuid[], p_stay uuid[], p_week date) returns void language plpgsql as $$
declare
  store constant uuid := (select account_id from rn_spiff_runs where id = p_run);
  run rn_spiff_runs;
  there uuid;
begin
  -- If the run was deleted, its store isn't known. Then the check below refuses.
  perform private.work_store(store) where store is not null;
  perform private.lock_payouts(store);
  -- The lines are in that week already: this request was sent before, and the answer was lost.
  if p_lines <> '{}' and p_lines <@ array(select id from rn_spiff_lines where run_id in (select id from private.week_runs(store, p_week))) then return; end if;

  select * into run from rn_spiff_runs where id = p_run for update;
  perform private.check(run.week_ending = p_week and p_stay = '{}' or run.updated_at = p_seen
    and array(select id from rn_spiff_lines where run_id = p_run order by id) = array(select unnest(p_lines || p_stay) order by 1),
    'This week was changed elsewhere meanwhile.');
  perform private.bank_goes_along(store, p_lines, run.week_ending, p_week);
  if p_stay = '{}' then
    update rn_spiff_runs set week_ending = p_week where id = p_run;
    return;
  end if;

  select id into there from private.week_runs(store, p_week) order by run_date, id limit 1;
  if there is null then
    there := gen_random_uuid();
    insert into rn_spiff_runs
    select (jsonb_populate_record(run, jsonb_build_object('id', there, 'week_ending', p_week, 'created_at', now(), 'updated_at', now()))).*;
  end if;
  update rn_spiff_lines set run_id = there where id = any (p_lines);
  -- Pages that still show one of the runs as it was are refused (`p_seen`) until they have read it again.
  update rn_spiff_runs set updated_at = now() where id in (p_run, there);
end $$;
