-- All that is on check-in sheets for a period, in one answer: read page by page, it would take a hundred requests.
--   p_since, p_end  the first and last day of the period. Agreements on machines are those of these days
--   p_from, p_to    the first and last `week_ending` under which everything else of the period is filed
--   stores          only what belongs to these stores; without it, all that the caller may read
-- In `lines`, only OEM slips have their own lines, because these are priced one by one. Any other document has one line with its sums. Payouts are
-- added up by store, week, method, pot (`payout_type`) and the sheet that has claimed them.
-- Turned-in sheets store this answer (`private.sheet_readings`). So it has to hold whatever a sheet shows: anything else would change
-- after the sheet was turned in.
--   place  only what stands on the sheets of this territory, with its lost sales, and the prices for its OEM slips
--   kept   the stored answers of sheets that were turned in for this period, by territory (`rn_checkin_all`). They go into this answer unchanged,
--          because adding them to the finished answer would take as long as reading the rest
-- `earlier`: payments for the same documents that stand on an earlier sheet or, if the store has changed territories, on another
-- territory's sheet of the same days.
-- Other names in the answer:
--   allInv  the documents
--   spiff   the payouts
--   pays    the payments
--   agree   the agreements on machines
--   terms   how stores pay that don't have the usual terms (Net 30)
--   left    which stores have left which territories
-- A sheet lists a call that the database has opened for arrived goods only once somebody has begun it.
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
