set local check_function_bodies = off;

-- The open calls of a territory whose paper is with the warehouse, and which still owe something (`private.owed`): the rep has more to bill there.
create function rn_calls_owing(p_territory uuid) returns uuid[] language sql stable as $$
  -- `materialized`, so that only these calls are worked out.
  with sent as materialized (
    select v.id from accounts a join rn_visits v on v.account_id = a.id
    where a.territory_id = p_territory and v.status = 'open'
      and exists (select from rn_invoices where visit_id = v.id and status = 'ordered' and delivered_at is null)
  )
  select array(select id from sent where exists (select from private.owed(id) where qty <> 0)) $$;

-- As before, but a call that the database has opened for arrived goods doesn't count until somebody begins it.
create or replace function rn_tracker_weeks(p_from date, p_to date, p_territory uuid default null) returns json
language plpgsql stable set plan_cache_mode = force_custom_plan as $$
declare
  stores uuid[] := case when p_territory is not null then array(select id from accounts where territory_id = p_territory) end;
begin
  return (
    with document as materialized (
      select id, account_id, kind, status, doc_date, week_ending, signed_at, signed_on_paper, delivered_at, voided_at
      from rn_invoices
      where week_ending between p_from and p_to and status <> 'void' and voided_at is null and (stores is null or account_id = any (stores))
    ), old as (
      select account_id, max(visit_date) as last from rn_history_visits where visit_date between p_from and p_to group by account_id
    ), row as (
      select d.account_id, d.week_ending, case when is_done and kind <> 'oem' then t.amount end as billed,
             case when is_done and kind <> 'oem' then t.net_amount end as net, case when is_done then t.incentive_amount end as incentive,
             last >= d.week_ending as is_old, case when is_done then 0 else 1 end as waiting, 0 as calls
      from document d
      join (select * from rn_invoice_totals where week_ending between p_from and p_to) t on t.invoice_id = d.id
      left join old on old.account_id = d.account_id
      cross join lateral (select (signed_at is not null or signed_on_paper) and delivered_at is not null as is_done) s
      union all
      select account_id, week_ending, null, null, null, null, 0, 1 from rn_visits
      where week_ending between p_from and p_to and (stores is null or account_id = any (stores)) and (visited_by is not null or source <> 'app')
    ), week as (
      select a.territory_id, s.internal_kind is not null as is_internal, week_ending, sum(billed) as billed, sum(net) as net,
             sum(billed) filter (where is_old) as old_billed, sum(net) filter (where is_old) as old_net, sum(incentive) as incentive,
             sum(waiting) as waiting, sum(calls) as calls
      from row r join accounts a on a.id = r.account_id left join rn_account_settings s on s.account_id = a.id
      group by 1, 2, 3
    )
    select json_build_object('weeks', (select coalesce(json_agg(week), '[]') from week),
                             'slips', (select coalesce(json_agg(document), '[]') from document where kind = 'oem')));
end $$;

-- As before; and a sheet lists a call that the database has opened for arrived goods only once somebody has begun it.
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
      'visits', (
        select coalesce(json_agg(call order by id), '[]') from call
        where exists (select from rn_visits v where v.id = call.id and (visited_by is not null or source <> 'app'))),
      'lost', (select coalesce(json_agg(lost order by id), '[]') from lost),
      'agree', (select coalesce(json_agg(agreement order by id), '[]') from agreement),
      'machines', (select coalesce(json_agg(machine), '[]') from machine)));
end $$;

-- As before, but when somebody begins a call that the database has opened for arrived goods, it is filed like a new one: no sheet has listed it yet.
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
      new.week_ending := greatest(new.week_ending, case
        when old.source = 'app' and old.visited_by is null then open
        when private.is_told(old.week_ending, old.account_id) then old.week_ending
        else least(old.week_ending, open) end);
    end if;
  end if;
  if (new.visit_date, new.week_ending) is distinct from (old.visit_date, old.week_ending) then
    perform private.check_year(greatest(new.visit_date, new.week_ending), new.distributor_id);
  end if;
  return new;
end $$;
