-- The latest `week_ending` under which something is filed that still counts in `week`. It may be up to three days later than the week's own, because
-- somebody has typed another day, or because weeks ended on another weekday then.
create function private.filed_until(week date) returns date language sql immutable parallel safe as $$ select week + 3 $$;

-- As before. A week that was reopened takes new entries again, even if a later week is turned in. It takes none if the later week's sheet was turned
-- in for it, too (`claim_week`).
create or replace function private.open_week(week date, store uuid) returns date
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  closed constant date := private.closed_for(store);
begin
  if (week <= private.filed_until(closed)) is not true or week > private.filed_until(coalesce(private.left_behind(store), '-infinity')) and (
    -- Of the sheets that reach over it one may have been turned in by itself since.
    select bool_and(submitted_at is null and claim_week is null) from rn_week_checkins s
    where territory_id = (select territory_id from accounts where id = store) and week between private.filed_since(s) and private.filed_until(week_ending))
  then
    return week;
  end if;
  return private.pay_week(closed + 7, (select distributor_id from accounts where id = store));
end $$;

-- Whether a payment stands on a turned-in sheet, so that it can't change any more. A payment in an earlier week that was reopened can still change,
-- even if later weeks are turned in.
create or replace function private.is_turned_in(payment rn_payments) returns boolean
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return private.is_told(payment.week_ending, payment.account_id)
    and private.open_week(payment.week_ending, payment.account_id) <> payment.week_ending;
end $$;

-- As before; and a call that stands on a turned-in sheet already stays there, even if the week that its page names is open again.
create or replace function private.guard_call() returns trigger language plpgsql as $$
declare
  open date;
begin
  -- `merged` has the ids of the calls that were merged into this one, because later saves of those calls go here. Pages can't set it: otherwise a
  -- call could claim the id of any other call, and would get its saves.
  new.merged := coalesce(old.merged, '{}');
  if new.source = 'app' then
    -- A page that doesn't know on which day weeks end sends no `week_ending`.
    new.week_ending := coalesce(new.week_ending, private.pay_week(new.visit_date, new.distributor_id));
    open := private.open_week(new.week_ending, new.account_id);
    -- A call whose week ends more than 60 days after its day counts as mistyped (`rn_doubtful_visits`). So it isn't moved that far.
    if open <= new.visit_date + 60 then
      new.week_ending := greatest(new.week_ending,
        case when private.is_told(old.week_ending, old.account_id) then old.week_ending else least(old.week_ending, open) end);
    end if;
  end if;
  if (new.visit_date, new.week_ending) is distinct from (old.visit_date, old.week_ending) then
    perform private.check_year(greatest(new.visit_date, new.week_ending), new.distributor_id);
  end if;
  return new;
end $$;

-- As before; and the store takes along what is filed under the first three days of its old territory's first period, too. Usually such days belong to
-- the sheet of the week before, but here there is none.
create or replace function private.take_sheet_along() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  stays date := private.left_behind(new.id);
  filed date;
  closed date;
begin
  perform pg_advisory_xact_lock_shared(hashtextextended('cash ' || place, 0)) from unnest(array[old.territory_id, new.territory_id]) place;
  insert into private.left_territories (account_id, until, territory_id)
  select new.id, until, old.territory_id from private.closed_until(old.territory_id) until where until > coalesce(stays, '-infinity');
  stays := coalesce(greatest(private.left_behind(new.id), private.periods_began(old.territory_id) - 1), '-infinity');
  filed := greatest(private.filed_until(private.left_behind(new.id)), stays) + 1;
  closed := private.closed_for(new.id);
  -- The first period of a new territory has what comes along, too.
  update territories set periods_began_on = stays + 1
  where id = new.territory_id and periods_began_on > stays + 1 and isfinite(stays) and private.closed_until(id) is null;

  update rn_spiff_lines l set claim_week = nullif(private.open_week(coalesce(l.claim_week, r.week_ending), new.id), r.week_ending)
  from rn_spiff_runs r
  where r.id = l.run_id and l.account_id = new.id
    and (coalesce(l.claim_week, r.week_ending) >= filed or method = 'cash' and claimed_on is null);
  update rn_payments set week_ending = private.open_week(week_ending, new.id)
  where account_id = new.id and week_ending between filed and private.filed_until(closed);
  update rn_invoices set claim_week = nullif(private.open_week(coalesce(claim_week, week_ending), new.id), week_ending)
  where account_id = new.id and coalesce(claim_week, week_ending) between filed and private.filed_until(closed) and delivered_at is not null;
  update rn_invoices set off_week = private.open_week(off_week, new.id)
  where account_id = new.id and off_week between filed and private.filed_until(closed);
  update rn_equipment_agreements set sheet_date = closed + 1 where account_id = new.id and sheet_date between stays + 1 and closed;
  return null;
end $$;

-- As before. `earlier`: payments for the same documents that stand on an earlier sheet or, if the store has changed territories, on another
-- territory's sheet of the same days.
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
        -- Without a machine there is nothing to sign for.
        and (signed_at is not null or exists (select from rn_account_equipment where agreement_id = e.id))
    ), machine as (
      -- Nobody signs for one as lent that has gone home.
      select id, agreement_id, description, part_no, cost from rn_account_equipment
      where agreement_id = any (array(select id from agreement where signed_at is not null))
        or agreement_id = any (array(select id from agreement)) and removed_on is null
    ), lost as (
      select l.id, visit_id, part_no, lost_qty, lost_unit_value, c.week_ending from call c join rn_visit_lines l on l.visit_id = c.id
      where place is not null and lost_qty is not null and lost_week is null
      union all
      -- Written down after the sheet of their call's week was turned in.
      select id, visit_id, part_no, lost_qty, lost_unit_value, lost_week from rn_visit_lines l
      where place is not null and lost_week between p_from and p_to and account_id = any (stores)
        and exists (select from stay s where s.account_id = l.account_id and lost_week > after and lost_week <= until)
    ), list as materialized (
      -- Whoever worked a store that has left reads its settings no more.
      select account_id, price_list_id from rn_account_settings
      where price_list_id is not null and account_id in (select account_id from document where kind = 'oem')
    )
    select json_build_object(
      'kept', kept,
      'accounts', (select coalesce(json_agg(a order by id), '[]') from (
        select id, name, territory_id,
               case when place is not null then (select internal_kind from rn_account_settings where account_id = accounts.id) end as internal_kind
        from accounts where place is null and distributor_id = private.my_distributor() or place is not null and id = any (stores)) a),
      'left', (select coalesce(json_agg(l order by until), '[]') from private.left_since(p_from) l where place is null),
      'lists', (select coalesce(json_agg(list), '[]') from list),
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
