-- How many of each part the stores of a territory need. Parts that no van carries are left out.
--   committed  what the stores have ordered and still have to get
--   orders     how many orders `committed` comes from
--   forecast   what planned calls will probably take beyond that, going by each store's last six calls
--   calls      how many planned calls `forecast` comes from
--   on_hand    what the rep's van has; 0 if `p_driven`
-- The planned calls are those of `p_days` days, beginning with `p_from`. `p_pct`: a factor for what calls usually take, such as 1.5. `p_driven`:
-- whether it is about what drivers bring, and not about what the rep's van brings.
-- A special order on the van doesn't count as stock (`on_hand`) until a call of its store orders the part, because it is for that
-- store alone.
create or replace function private.load_demand(p_territory uuid, p_from date, p_days integer, p_pct numeric, p_driven boolean default false)
returns table (part_no text, description text, case_qty integer, committed numeric, orders bigint, forecast numeric, calls numeric, on_hand numeric)
language sql stable set search_path = public, pg_temp as $$
  with store as materialized (
    select a.id, private.is_driven(a.id) as is_driven
    from accounts a
    left join rn_account_settings s on s.account_id = a.id
    where a.territory_id = p_territory and a.archived_at is null and s.internal_kind is null
  ),
  call as materialized (
    select v.account_id, v.id, exists (select from rn_invoices where visit_id = v.id and status not in ('draft', 'void')) as is_billed
    from store s join rn_visits v on v.account_id = s.id and v.status = 'open' and (s.is_driven and not v.carried_by_rep) = p_driven
  ),
  -- What open calls still need. Goods on an issued or signed document have left the van already, and those on a delivery are for a driver to bring,
  -- but those on a draft are still needed. `private.owed` takes a while, so it is only called for calls that have other documents than drafts.
  open as materialized (
    select c.account_id, c.id as visit_id, l.part_no, l.ordered as qty
    from call c join rn_visit_lines l on l.visit_id = c.id and l.ordered > 0
    where not c.is_billed
    union all
    select c.account_id, c.id, l.part_no, o.qty
    from (select * from call where is_billed offset 0) c
    cross join lateral private.owed(c.id, array(select id from rn_invoices where visit_id = c.id and status = 'draft')) o
    join rn_visit_lines l on l.id = o.line
    where o.qty > 0 and not o.awaited
    union all
    select i.account_id, i.visit_id, l.part_no, l.qty
    from store s
    join rn_invoices i on i.account_id = s.id and i.status = 'ordered' and i.delivered_at is null
    join rn_invoice_lines l on l.invoice_id = i.id
    where p_driven
  ),
  planned as materialized (
    select c.account_id, count(*) as calls
    from store s
    join rn_planned_calls c on c.account_id = s.id and c.status = 'planned' and c.planned_on between p_from and p_from + p_days - 1
    where s.is_driven = p_driven
    group by c.account_id
  ),
  usual as materialized (
    select a.account_id, l.part_no, sum(greatest(coalesce(l.delivered, l.ordered), 0)) / v.made as a_call
    from planned a
    cross join lateral (
      select id, least(count(*) over (), 6) as made from rn_visits
      where account_id = a.account_id and status = 'complete' order by visit_date desc, created_at desc limit 6
    ) v
    join rn_visit_lines l on l.visit_id = v.id
    group by a.account_id, l.part_no, v.made
  ),
  shelf as materialized (
    select a.account_id, l.part_no from planned a join rn_account_products l on l.account_id = a.account_id and l.active
  ),
  van as materialized (
    select m.part_no, m.qty from rn_stock_locations l cross join private.stock_at(l.id) m where l.territory_id = p_territory and not p_driven
    union all
    select o.part_no, -o.qty
    from store s
    join rn_special_orders o on o.account_id = s.id and o.status = 'fulfilled' and o.invoice_id is null and o.refused_at is null
    join rn_stock_locations l on l.id = o.van_id and l.territory_id = p_territory
    where not p_driven and private.part_of(o.product_id, o.part_no, o.distributor_id) not in (
      select private.part_of(null, part_no, o.distributor_id) from open where account_id = s.id)
  ),
  product as materialized (
    select w.part_no, private.part_name(p.part_no, w.part_no) as part, p.special_order
    from (select part_no from open union select part_no from usual union select part_no from shelf union select part_no from van) w
    left join private.product_of(w.part_no) p on true
  ),
  ordered as materialized (
    select account_id, visit_id, part, qty from open join product using (part_no) where special_order is not true
  ),
  expected as (
    select account_id, part, calls, sum(a_call) * p_pct as a_call
    from planned join usual using (account_id) join product using (part_no)
    where special_order is not true and (account_id, part) in (select account_id, part from shelf join product using (part_no))
    group by account_id, part, calls having sum(a_call) > 0
  ),
  need as (
    select part, qty as committed, visit_id, 0 as forecast, 0 as calls from ordered
    union all
    -- The first of the planned calls delivers what the store has ordered. If that is less than a call usually takes, the usual quantity counts:
    -- somebody may have ordered just a single part by phone.
    select part, 0, null, greatest(0, a_call - already) + (calls - 1) * a_call, calls - (a_call <= already)::integer
    from expected e
    cross join lateral (select coalesce(sum(qty), 0) as already from ordered o where (o.account_id, o.part) = (e.account_id, e.part)) o
    where calls > 1 or a_call > already
    union all
    -- What the warehouse has set aside for a store's special orders is bought already, so it comes off what the store has ordered.
    select part, -least(a.qty, o.qty), null, 0, 0
    from (select account_id, part, sum(qty) as qty from ordered where p_driven group by 1, 2) o
    join (
      select o.account_id, private.part_name(p.part_no, o.part_no) as part, sum(o.qty) as qty
      from rn_special_orders o left join private.product_of(o.part_no) p on true
      where p_driven and o.account_id in (select account_id from ordered) and o.status = 'fulfilled' and private.is_set_aside(o)
        and not private.is_carried(o.account_id)
      group by 1, 2
    ) a using (account_id, part)
  )
  select n.part, p.description, p.case_qty, greatest(0, n.committed), n.orders, round(n.forecast, 3), n.calls, coalesce(v.on_hand, 0)
  from (
    select part, sum(committed) as committed, count(distinct visit_id) as orders, sum(forecast) as forecast, sum(calls) as calls
    from need group by part
  ) n
  left join (select part, sum(qty) as on_hand from van join product using (part_no) group by part) v using (part)
  left join private.product_of(n.part) p on p.part_no = n.part
  order by n.part $$;
