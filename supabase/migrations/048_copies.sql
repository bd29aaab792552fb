-- As before. Somebody without a name, such as the first administrator, is called by the part of their e-mail address before the @, like the
-- salesperson on documents.
create or replace function rn_person_name(p_id uuid) returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((
    select coalesce(p.name, split_part(p.email, '@', 1))
    from private.me m join profiles p on p.distributor_id = m.distributor_id where p.id = p_id and not m.is_store),
    rn_gone_names() ->> p_id::text);
end $$;

-- As before. Trigger that writes the name of the person who turned in a check-in sheet. Somebody without a name is called by the part of their e-mail
-- address before the @.
create or replace function private.name_submitter() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  new.submitted_name := coalesce(case when new.submitted_by is not distinct from old.submitted_by then old.submitted_name end,
                                 (select coalesce(name, split_part(email, '@', 1)) from profiles where id = new.submitted_by));
  return new;
end $$;
-- This only has the trigger write the names that are missing.
update rn_week_checkins set submitted_name = null where submitted_by is not null and submitted_name is null;

-- When the list was copied for the bank. Null for some copies of earlier versions.
-- `list_week`: if the payout was moved to this week after it was copied, the week whose list it was copied with. If it is this week itself, the row
-- is about an earlier copy: that one had so much more for the person than the last one.
alter table private.bank_had add copied_at timestamptz, add list_week date;
update private.bank_had h set copied_at = c.copied_at
from accounts a join rn_payout_copies c on c.distributor_id = a.distributor_id and c.territory_id is not distinct from a.territory_id
where a.id = account_id and h.copied_by is not distinct from c.copied_by and private.counts_in(h.week_ending, c.week_ending);
alter table private.bank_had alter copied_at set default now();

-- As before. What is moved keeps the time of its copy (`copied_at`) and the week of the list that it was copied with (`list_week`).
create or replace function private.bank_goes_along(store uuid, lines uuid[], was date, week date) returns void
language sql security definer set search_path = public, pg_temp as $$
  with payout as (
    select employee_id as person_id, payout_type, method, coalesce(sum(paid) filter (where id = any (lines)), 0) as goes,
           coalesce(sum(paid) filter (where id <> all (lines)), 0) as stays
    from rn_spiff_lines where run_id in (select id from private.week_runs(store, was)) group by 1, 2, 3
  ), going as (
    -- What the bank has had with the list of the new `week` goes first: these payouts had been moved from there to the week `was`.
    select h.id, least(amount, least(goes, greatest(sum(amount) filter (where list_week = week) over own, sum(amount) over own - stays))
                               - sum(amount) over (own order by list_week is distinct from week, h.id) + amount) as going
    from private.bank_had h join payout p on p.person_id = h.person_id and (p.payout_type, p.method) is not distinct from (h.payout_type, h.method)
    where private.counts_in(h.week_ending, was)
    window own as (partition by copied_by, h.person_id, h.payout_type, h.method)
  ), had as (
    update private.bank_had h set amount = amount - going from going where h.id = going.id and going > 0 returning h.*, going
  )
  insert into private.bank_had (copied_by, copied_at, list_week, person_id, name, account_id, week_ending, payout_type, method, amount)
  select copied_by, copied_at, nullif(coalesce(list_week, was), week), person_id, name, account_id, week, payout_type, method, going from had $$;

-- As before. What the bank has had for the copy's people (`private.bank_had`) counts at the kept store from then on.
create or replace function private.keep_instead(copy uuid, store uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.check(private.is_admin() and 2 = (
    select count(*) from accounts where id in (copy, store) and distributor_id = private.my_distributor()), 'That store is outside your reach.');
  update private.copies set kept = store where kept = copy;
  insert into private.copies values (copy, store) on conflict (id) do update set kept = store;
  update private.bank_had set account_id = store where account_id = copy;
  if not exists (select from rn_history_months where account_id = store) then
    update rn_history_months h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
    update rn_history_products h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
    update rn_history_visits h set account_id = a.id, territory_id = a.territory_id from accounts a where h.account_id = copy and a.id = store;
  end if;
end $$;

-- Whether a person with this card number is on the lists for the bank. They leave out people without one: a card number has only digits, blanks and
-- hyphens, and not just zeros.
create function private.has_card(number text) returns boolean language sql immutable as $$
  select coalesce(number ~ '[1-9]' and number !~ '[^\d\s\u00a0\u2007\u202f-]', false) $$;

-- As before. If an earlier copy by the same person had more for somebody than this one, the difference is kept, too: the bank may have had that copy.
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

-- Who has copied a week's payouts for the bank, and when: in all territories that the caller works, or in one. Only people know whether the bank has
-- had such a copy.
-- A row without `name` stands for a whole list. If any copy has another amount for somebody than is due now, or if the payout went with another list,
-- each copy has a row about this person:
--   is_here  whether this very list was copied. If not, the payout went with that of another territory or, with a `list_week`, of another week
--   was      what the person gets by this copy
--   earlier  what the person got by an earlier copy of the same list, if that was more
--   now      what is due now, if `is_here`
create function rn_payouts_told(p_week date, p_territory uuid default null) returns jsonb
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
    select copied_by, is_here, copied_at, list_week, s.territory_id, s.name as store, account_id, h.name, was,
           case when most > was then most end as earlier, now
    from (select *, bool_or(not is_here or was <> now) over (partition by person_id, payout_type, method) as is_other from had) h
    join store s on s.id = account_id where is_other
    union all
    select distinct copied_by, true, copied_at, null::date, s.territory_id, null, null::uuid, null, null::numeric, null::numeric, null::numeric
    from had join store s on s.id = account_id where is_here
  ), copier as materialized (
    select id, rn_person_name(id) as name from (select distinct copied_by as id from told) c
  )
  select coalesce(jsonb_agg(jsonb_build_object(
    'by', c.name, 'is_own', copied_by is not distinct from auth.uid(), 'at', copied_at, 'is_here', is_here, 'list_week', list_week,
    'territory_id', territory_id, 'name', t.name, 'account_id', account_id, 'was', was, 'earlier', earlier, 'now', now)
    order by copied_at, store, t.name, territory_id, c.id), '[]')
  from told t join copier c on c.id is not distinct from copied_by $$;
