-- Answers what one store sold between two counts of each part (see `private.count_spans`), at the prices of the day before the second count. As in
-- `rn_my_account_lines`, reps and sales managers whose territories don't have the price list get no costs.
create or replace function rn_my_account_spans(p_account uuid) returns json
language sql stable security definer set search_path = public, pg_temp as $$
  with store as (
    select a.id, a.distributor_id, private.today(a.distributor_id) as today, d.default_markup
    from accounts a left join rn_distributor_settings d on d.distributor_id = a.distributor_id
    where a.id = p_account and a.id in (select * from private.my_accounts())
  ), priced as (
    -- For each part, the spelling under which `rn_line_prices` has its prices: the one on the shelf or, if there is none, the latest.
    select distinct on (part) private.part_name(c.part_no, p.part_no) as part, p.part_no, l.id is not null as on_shelf
    from store s
    join rn_line_prices p on p.account_id = s.id
    left join rn_account_products l on l.account_id = s.id and l.part_no = p.part_no
    left join private.product_of(p.part_no, s.distributor_id) c on true
    order by part, l.active desc nulls last, p.effective_from desc, p.part_no
  )
  select coalesce(json_agg(line order by v.visit_date, v.part), '[]')
  from store s
  cross join private.count_spans(array(select id from store)) v
  cross join lateral (select coalesce(v.visit_date, s.today) - 1 as day) e
  left join priced k on k.part = v.part
  left join lateral (select * from rn_line_prices p where p.account_id = s.id and p.part_no = k.part_no and p.effective_from <= e.day
                     order by p.effective_from desc limit 1) p on true
  cross join lateral (
    select not ((select private.is_store() or private.my_price_lists() is null) or p.price_list_id = any ((select private.my_price_lists())::uuid[]))
      as cost) hidden
  -- The price that was in force on that day or, if the price list began later, its first one. Rows without a price don't count: an import that reads
  -- no prices makes such rows.
  left join lateral (select i.price from rn_price_list_items i
                     where i.price_list_id = p.price_list_id and i.product_id = p.product_id and i.price is not null
                     order by i.effective_from > e.day, abs(i.effective_from - e.day) limit 1) c on not hidden.cost
  cross join lateral rn_line_figures(c.price, p.size_gallons, p.qts_per_service, p.advisor_incentive, p.tech_incentive, p.alt_incentive,
    p.container_incentive, p.additional_parts, p.retail_price, coalesce(p.markup, p.account_markup, s.default_markup, 0.67), p.labor_time,
    coalesce(p.labor_rate, p.account_labor_rate), p.labor_price, hidden.cost) f
  left join rn_products product on product.distributor_id = s.distributor_id and product.part_no = v.part
  cross join lateral (
    select v.visit_id, v.visit_date, case when k.on_shelf then k.part_no else v.written end as part_no, product.description,
           v.prev_date, v.prev_counted, case when v.visit_id is null then 'stocked' else 'counted' end as basis,
           v.counted, v.moved, v.moved_now, v.sold, p.effective_from as price_from, f.services_per_container, f.retail_parts,
           f.cost_with_incentives, p.additional_parts, f.labor_charge, p.labor_time, f.total_service, f.incentive_per_service,
           hidden.cost as is_withheld) line $$;
