-- Check-in sheets are looked up by their week, so that it doesn't take longer with every year.
set local check_function_bodies = off;

-- As before.
create or replace function private.open_week(week date, store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  closed constant date := private.closed_for(store);
begin
  if (week <= private.filed_until(closed)) is not true or week > private.filed_until(coalesce(private.left_behind(store), '-infinity')) and (
    -- The week was reopened if all sheets that cover it are open, and none of them was turned in together with a later sheet (`claim_week`). Several
    -- may cover it, and one of these may have been turned in by itself since.
    select bool_and(submitted_at is null and claim_week is null) from rn_week_checkins s
    where territory_id = (select territory_id from accounts where id = store)
      -- The first two of these conditions follow from the third. Without them, Postgres would look through the sheets of all years, again for each
      -- row of a store that moves.
      and covers_since <= week and week_ending >= week - 3 and week between private.filed_since(s) and private.filed_until(week_ending))
  then
    return week;
  end if;
  return private.pay_week(closed + 7, (select distributor_id from accounts where id = store));
end $$;

-- As before. A sheet that is reopened and turned in again covers the same weeks as before, except for those that were turned in while it was open. It
-- still covers weeks that were turned in by themselves before it was reopened, because everything of these weeks had stayed on it.
-- An agreement on machines that stays on a later sheet is filed under that sheet's week, because in the weeks between, its store may have been on
-- another territory.
create or replace function private.claim_cash() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  before date;
  since date;
  filed date;
  reopened rn_week_checkins;
  later rn_week_checkins;
  stores uuid[];
  stays boolean;
  began constant date := private.periods_began(new.territory_id);
begin
  -- Cash that is just being written belongs to this sheet, or sees that it is turned in.
  perform pg_advisory_xact_lock(hashtextextended('cash ' || new.territory_id, 0));
  if new.submitted_at is null then
    -- Rings follow the cash again, unless they were typed otherwise.
    update rn_week_checkins set exp_rings = nullif(exp_rings, private.rings_due(new)) where id = new.id and claim_week is null;
    -- The bank's lists of turned-in weeks stay as they are, also those that a store has left behind.
    update rn_spiff_lines set claimed_on = null, list_week = null
    where claimed_on in (select id from rn_week_checkins where territory_id = new.territory_id and submitted_at is null)
      and not private.is_told(list_week, account_id);
    update rn_week_checkins s set claim_week = null
    where territory_id = new.territory_id and submitted_at is null and claim_week is not null and not exists (
      select from rn_week_checkins
      where territory_id = s.territory_id and submitted_at is not null and week_ending between s.week_ending and s.claim_week);
    -- Paper that is void or without ink since is no sale there any more, unless another territory's sheet has taken it off.
    update rn_invoices set off_week = null
    where distributor_id = new.distributor_id and off_week is not null and not private.is_told(coalesce(claim_week, week_ending), account_id)
      and not private.is_told(off_week, account_id);
    return null;
  end if;

  before := (select max(week_ending) from rn_week_checkins
             where territory_id = new.territory_id and submitted_at is not null and week_ending < new.week_ending);
  since := coalesce(before + 1, case when began <= new.week_ending then began end, new.week_ending - 3);
  filed := coalesce(before + 4, since);
  select * into reopened from rn_week_checkins
  where territory_id = new.territory_id and (submitted_at is null or id = new.id) and week_ending between since and new.week_ending and covers_since < since
  order by covers_since limit 1;
  if found then
    since := reopened.covers_since;
    filed := private.filed_since(reopened);
  end if;
  -- Of one that is open this week has taken its own.
  update rn_week_checkins set covers_since = new.week_ending + 1
  where territory_id = new.territory_id and submitted_at is null and week_ending > new.week_ending and covers_since <= new.week_ending;
  select * into later from rn_week_checkins
  where territory_id = new.territory_id and submitted_at is not null and week_ending > new.week_ending and covers_since <= new.week_ending
  order by week_ending limit 1;
  -- A week that was claimed reaches no further back than the sheet that did: what lies before was let go since, and waits for its own.
  if new.claim_week is not null and later.covers_since > since then
    since := later.covers_since;
    filed := private.filed_since(later);
  end if;
  stores := array(
    select id from accounts where territory_id = new.territory_id
    union select account_id from private.left_territories where territory_id = new.territory_id);
  update rn_week_checkins set covers_since = since where id = new.id;
  update rn_spiff_lines l
  set claimed_on = coalesce(claim.id, new.id),
      claim_week = case when claim.week_ending > new.week_ending then claim.week_ending else l.claim_week end,
      -- What was counted in a week that was closed before stands apart in its list for good.
      list_week = case when l.claimed_on is not null then l.list_week
                       when l.method is distinct from 'cash' and p.paid_week = p.week_ending then p.paid_week end
  from rn_sheet_payouts p
  -- One that was reopened has let go: its store may have moved since.
  left join rn_week_checkins claim on claim.id = p.claimed_on and claim.submitted_at is not null
  where l.id = p.id and p.account_id = any (stores) and private.sheet_of(p.account_id, p.week_ending) = new.territory_id
    and (l.claimed_on is not null or new.claim_week is null)
    and p.week_ending between filed and new.week_ending + 3;
  if new.claim_week is null then
    update rn_week_checkins s set claim_week = new.week_ending
    where territory_id = new.territory_id
      and coalesce(claim_week, case when submitted_at is null then week_ending end) between since and new.week_ending - 1
      and not exists (select from rn_week_checkins where territory_id = s.territory_id and week_ending = s.claim_week and submitted_at is not null);
    update rn_week_checkins set exp_rings = nullif(private.rings_due(new), 0) where id = new.id and exp_rings is null;
  end if;

  -- What a later sheet was turned in for stays on that one. An earlier week that was reopened since is no part of it.
  if later.id is not null then
    filed := greatest(filed, private.filed_since(later));
    -- What a store did that has left in between has no place there any more: it would go onto a sheet of its new territory.
    perform private.check(not exists (
      select from private.left_territories
      where territory_id = new.territory_id and until >= since and private.sheet_of(account_id, later.week_ending) is distinct from new.territory_id),
      format('A store that has left since stands on the sheet of the week ending %s. Reopen that one first.', to_char(later.week_ending, 'MM/DD/YYYY')));
    update rn_payments set week_ending = later.week_ending
    where account_id = any (stores) and week_ending between filed and new.week_ending + 3 and private.sheet_of(account_id, week_ending) = new.territory_id;
    stays := found;
    update rn_invoices set claim_week = later.week_ending
    where account_id = any (stores) and coalesce(claim_week, week_ending) between filed and new.week_ending + 3 and delivered_at is not null
      and private.sheet_of(account_id, coalesce(claim_week, week_ending)) = new.territory_id;
    stays := stays or found;
    update rn_invoices set off_week = later.week_ending
    where account_id = any (stores) and off_week between filed and new.week_ending + 3 and private.sheet_of(account_id, off_week) = new.territory_id;
    stays := stays or found;
    update rn_equipment_agreements set sheet_date = later.week_ending - 3
    where account_id = any (stores) and sheet_date between greatest(since, later.covers_since) and new.week_ending
      and private.sheet_of(account_id, sheet_date + 3) = new.territory_id;
    -- Beneath a third sheet that would go onto the third as soon as the second is reopened.
    perform private.check(not (stays or found) or not exists (
      select from rn_week_checkins
      where territory_id = new.territory_id and submitted_at is not null and week_ending > later.week_ending
        and covers_since between new.week_ending + 1 and later.week_ending),
      format('This week stands on the sheet of the week ending %s. Reopen that one first.', to_char(later.week_ending, 'MM/DD/YYYY')));
  end if;
  return null;
end $$;

-- As before. Other names in the answer:
--   allInv  the documents
--   spiff   the payouts
--   pays    the payments
--   agree   the agreements on machines
--   terms   how stores pay that don't have the usual terms (Net 30)
--   left    which stores have left which territories
create or replace function private.checkin_period(
  p_from date, p_to date, p_since date, p_end date, place uuid default null, stores uuid[] default null, kept json default null) returns json
language plpgsql stable set plan_cache_mode = force_custom_plan as $$
begin
  if place is not null then
    stores := array(select distinct account_id from private.stays(place)
                    where until >= p_from and after < p_to and (stores is null or account_id = any (stores)));
  end if;
  return (
    with stay as materialized (
      select * from private.stays(place) where place is not null
    ), document as materialized (
      select * from rn_sheet_documents d
      where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
        and (place is null or exists (select from stay s where s.account_id = d.account_id and week_ending > after and week_ending <= until))
    ), line as materialized (
      select d.id, d.id as invoice_id, d.week_ending, '' as part_no, null as description, null::uuid as product_id, times * t.qty as qty,
             times * t.net_amount as net_amount, times * t.incentive_amount as incentive_amount, times * t.amount as amount
      from document d join rn_invoice_totals t on t.invoice_id = d.id
      where kind <> 'oem' and t.lines > 0
      union all
      select l.id, invoice_id, d.week_ending, part_no, description, product_id, times * qty, times * net_amount, times * incentive_amount,
             times * amount
      from document d join rn_invoice_lines l on l.invoice_id = d.id
      where kind = 'oem'
    ), payout as (
      select min(id::text) as id, account_id, week_ending, paid_week, method, payout_type, claimed_on, sum(paid) as paid
      from rn_sheet_payouts p
      where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
        and (place is null or exists (select from stay s where s.account_id = p.account_id and week_ending > after and week_ending <= until))
      group by account_id, week_ending, paid_week, method, payout_type, claimed_on
    ), call as materialized (
      select id, account_id, account_name, visit_date, week_ending, status, created_at, outcome, outcome_reason from rn_visits v
      where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
        and (place is null or exists (select from stay s where s.account_id = v.account_id and week_ending > after and week_ending <= until))
    ), agreement as materialized (
      select id, account_id, account_name, agreement_date, sheet_date, status, signed_at from rn_equipment_agreements e
      where sheet_date between p_since and p_end and (stores is null or account_id = any (stores))
        and (place is null or exists (select from stay s where s.account_id = e.account_id
                                         and private.filed_until(sheet_date) > after and private.filed_until(sheet_date) <= until))
        -- An unsigned agreement without a machine is left out: there is nothing to sign for.
        and (signed_at is not null or exists (select from rn_account_equipment where agreement_id = e.id))
    ), machine as (
      -- Machines that were taken back are left out on unsigned agreements: nobody will sign for them any more.
      select id, agreement_id, description, part_no, cost from rn_account_equipment
      where agreement_id = any (array(select id from agreement where signed_at is not null))
        or agreement_id = any (array(select id from agreement)) and removed_on is null
    ), lost as (
      select l.id, visit_id, part_no, lost_qty, lost_unit_value, c.week_ending from call c join rn_visit_lines l on l.visit_id = c.id
      where place is not null and lost_qty is not null and lost_week is null
      union all
      -- Lost sales that were written down after the sheet of their call's week had been turned in. They stand on a later sheet (`lost_week`).
      select id, visit_id, part_no, lost_qty, lost_unit_value, lost_week from rn_visit_lines l
      where place is not null and lost_week between p_from and p_to and account_id = any (stores)
        and exists (select from stay s where s.account_id = l.account_id and lost_week > after and lost_week <= until)
    ), list as materialized (
      -- The stores' price lists are in the answer, because a rep can't read the settings of a store that has left the territory.
      select account_id, price_list_id from rn_account_settings
      where price_list_id is not null and account_id in (select account_id from document where kind = 'oem')
    ), term as (
      select account_id, terms, pay_method from rn_account_settings
      where (coalesce(terms, 'Net 30'), coalesce(pay_method, 'net30')) <> ('Net 30', 'net30') and account_id in (select account_id from document)
    )
    select json_build_object(
      'kept', kept,
      'accounts', (select coalesce(json_agg(a order by id), '[]') from (
        select id, name, territory_id,
               case when place is not null then (select internal_kind from rn_account_settings where account_id = accounts.id) end as internal_kind
        from accounts where place is null and distributor_id = private.my_distributor() or place is not null and id = any (stores)) a),
      'left', (select coalesce(json_agg(l order by until), '[]') from private.left_since(p_from) l where place is null),
      'lists', (select coalesce(json_agg(list), '[]') from list),
      'terms', (select coalesce(json_agg(term), '[]') from term),
      'prices', (
        select coalesce(json_agg(p order by effective_from), '[]') from rn_dated_prices p
        where place is not null and price_list_id = any (array(select price_list_id from list))
          and product_id = any (array(select product_id from line))
          and (until is null or until > (select min(doc_date) from document where kind = 'oem'))),
      'allInv', (select coalesce(json_agg(document order by id), '[]') from document),
      'lines', (select coalesce(json_agg(line), '[]') from line),
      'spiff', (select coalesce(json_agg(payout), '[]') from payout),
      'pays', (
        select coalesce(json_agg(p order by id), '[]') from rn_sheet_payments p
        where week_ending between p_from and p_to and (stores is null or account_id = any (stores))
          and (place is null or exists (select from stay s where s.account_id = p.account_id and week_ending > after and week_ending <= until))),
      'earlier', (
        select coalesce(json_agg(p order by id), '[]') from rn_payments p
        where invoice_id = any (array(select id from document)) and (week_ending < p_from or week_ending <= p_to and place is not null
          and not exists (select from stay s where s.account_id = p.account_id and week_ending > after and week_ending <= until))),
      'visits', (select coalesce(json_agg(call order by id), '[]') from call),
      'lost', (select coalesce(json_agg(lost order by id), '[]') from lost),
      'agree', (select coalesce(json_agg(agreement order by id), '[]') from agreement),
      'machines', (select coalesce(json_agg(machine), '[]') from machine)));
end $$;
