-- Notes that somebody has copied a territory's payouts of a week for the bank. If they are corrected afterwards, a page can tell that the bank has
-- the old figures: these are in `private.bank_had`.
create table rn_payout_copies (
  id uuid primary key default gen_random_uuid(),
  distributor_id uuid not null references distributors,
  -- Null for the payouts of stores that are on no territory.
  territory_id uuid,
  week_ending date not null,
  copied_at timestamptz not null default now(),
  -- The payouts as they were copied. Nobody reads them any more: they are in `private.bank_had` now.
  payouts jsonb not null,
  unique nulls not distinct (distributor_id, territory_id, week_ending),
  foreign key (distributor_id, territory_id) references territories (distributor_id, id) on delete cascade
);
alter table rn_payout_copies enable row level security;
create policy reads on rn_payout_copies for select using (distributor_id = (select private.my_distributor())
  and (territory_id = any ((select private.worked_territories())::uuid[]) or territory_id is null and (select private.is_admin())));
call private.guard_figures('rn_payout_copies');

-- The payouts of a week that were copied for the bank, each with the territory that the payee's store is on now. The store may have moved since the
-- list was copied.
create function private.payouts_had(week date) returns table (copy_id uuid, territory_id uuid, payout jsonb)
language sql stable security definer set search_path = public, pg_temp as $$
  select c.id, case when a.id is null then c.territory_id else a.territory_id end, p
  from rn_payout_copies c cross join jsonb_array_elements(payouts) p
  left join (rn_account_employees e join accounts a on a.id = e.account_id) on e.id::text = p ->> 'payee' and a.distributor_id = c.distributor_id
  where c.distributor_id = private.my_distributor() and week_ending = week $$;

-- The same by territories: those whose list was `copied`, and others that stores have come to since theirs was.
create function rn_payouts_had(p_week date) returns table (territory_id uuid, payouts jsonb, copied boolean) language sql stable as $$
  with had as materialized (
    select h.territory_id, jsonb_agg(payout) as payouts from private.payouts_had(p_week) h group by 1
  ), copies as materialized (select c.territory_id from rn_payout_copies c where week_ending = p_week)
  select c.territory_id, coalesce(had.payouts, '[]'), true from copies c left join had on had.territory_id is not distinct from c.territory_id
  union all
  select had.territory_id, had.payouts, false from had where had.territory_id = any ((select private.worked_territories())::uuid[])
    and not exists (select from copies c where c.territory_id = had.territory_id) $$;

-- Notes the lists of a week that are about to be copied, each in place of the territory's earlier one: a `territory_id` and its `payouts`.
create function rn_payouts_copied(p_week date, p_lists jsonb) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  places constant uuid[] := array(select (list ->> 'territory_id')::uuid from jsonb_array_elements(p_lists) list);
begin
  perform private.check((place = any (private.worked_territories())) is not false, 'That territory is outside your reach.') from unnest(places) place;
  -- A store that has come along since stands in the new list alone.
  update rn_payout_copies c set payouts = (
    select coalesce(jsonb_agg(payout), '[]') from private.payouts_had(p_week) h where copy_id = c.id and (h.territory_id = any (places)) is not true)
  where id in (select copy_id from private.payouts_had(p_week) h where h.territory_id = any (places)) and (territory_id = any (places)) is not true;
  insert into rn_payout_copies (distributor_id, territory_id, week_ending, payouts)
  select private.my_distributor(), (list ->> 'territory_id')::uuid, p_week, list -> 'payouts' from jsonb_array_elements(p_lists) list
  where list ->> 'territory_id' is not null or private.is_admin()
  on conflict (distributor_id, territory_id, week_ending) do update set copied_at = now(), payouts = excluded.payouts;
end $$;

-- What a territory's reps have paid out of their own pockets, and not claimed with a turned-in check-in sheet yet. `weeks`: such expenses on
-- sheets, by week. `cash`: payouts in cash, less those that are among these expenses already.
create function rn_left_to_claim(p_territory uuid) returns jsonb language sql stable as $$
  with sheet as (
    select week_ending, coalesce(exp_rings, 0) as rings,
      coalesce(exp_rings, 0) + coalesce(exp_auto, 0) + coalesce(exp_travel, 0) + coalesce(exp_gas, 0) + coalesce(exp_demo, 0)
        + coalesce((select sum(amount) from rn_week_checkin_items where checkin_id = c.id), 0) as amount
    from rn_week_checkins c where territory_id = p_territory and submitted_at is null and claim_week is null
  )
  select jsonb_build_object(
    'weeks', (select coalesce(jsonb_agg(jsonb_build_object('week_ending', week_ending, 'amount', amount) order by week_ending), '[]')
              from sheet where amount <> 0),
    'cash', greatest(0, coalesce((
      select sum(paid) from rn_sheet_payouts p join accounts a on a.id = p.account_id
      where a.territory_id = p_territory and method = 'cash' and claimed_on is null and p.week_ending >= coalesce(
        -- A sheet that was reopened has let go of its cash, also beneath a later one.
        (select min(covers_since) from rn_week_checkins where territory_id = p_territory and submitted_at is null and claim_week is null),
        (select max(week_ending) + 4 from rn_week_checkins where territory_id = p_territory and submitted_at is not null),
        private.periods_began(p_territory))), 0) - coalesce((select sum(rings) from sheet), 0))) $$;
