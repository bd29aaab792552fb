-- Answers what was billed to a territory's stores, and how often they were called on, by week. Without `p_territory`, it is for all territories that
-- the caller may read. `waiting`: how many documents are still to be signed or handed over.
-- Throw-away accounts are apart (`is_internal`), because what they are billed is no revenue. `old_billed` and `old_net` are the part of `billed` and
-- `net` that the old runsheets have, too, up to the store's last call there. OEM slips state no amounts: `slips` lists each of them, and the page
-- prices them.
-- But a call that the database has opened for arrived goods doesn't count until somebody begins it.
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
