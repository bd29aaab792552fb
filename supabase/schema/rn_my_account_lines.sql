-- Answers the shelf of one store with its prices, to all who may read the store. Reps and sales managers whose territories don't have the store's
-- price list get no costs, nor any figure that would tell them.
create or replace function rn_my_account_lines(p_account uuid) returns json
language sql stable security definer set search_path = public, pg_temp as $$
  select coalesce(json_agg(line order by l.sort, l.id), '[]')
  from accounts s
  join rn_account_products l on l.account_id = s.id
  left join rn_account_settings a on a.account_id = s.id
  left join rn_distributor_settings d on d.distributor_id = s.distributor_id
  left join rn_shop_settings o on o.account_id = s.id
  left join rn_products p on p.id = l.product_id
  cross join lateral (
    select not ((select private.is_store() or private.my_price_lists() is null) or a.price_list_id = any ((select private.my_price_lists())::uuid[]))
      as cost) hidden
  left join lateral (select i.price from rn_price_list_items i
                     where i.price_list_id = a.price_list_id and i.product_id = l.product_id
                       and i.effective_from <= (select private.today(private.my_distributor()))
                     order by i.effective_from desc limit 1) c on not hidden.cost
  cross join lateral rn_line_figures(c.price, l.size_gallons, l.qts_per_service, l.advisor_incentive, l.tech_incentive, l.alt_incentive,
    l.container_incentive, l.additional_parts, l.retail_price, coalesce(l.markup, a.markup, d.default_markup, 0.67), l.labor_time,
    coalesce(l.labor_rate, a.labor_rate), l.labor_price, hidden.cost) f
  cross join lateral (
    select l.account_id, l.part_no, p.description, l.service_label, l.in_revenue, l.advisor_incentive, l.tech_incentive, l.alt_incentive,
           l.retail_price, l.additional_parts, l.labor_time, l.labor_price, l.labor_rate as labor_rate_line, l.shop_edits,
           c.price as container_cost, f.cost_with_incentives, f.incentive_per_service, f.incentive_per_container, f.container_cost_with_incentives,
           f.retail_parts, f.markup_in_force, f.labor_rate_in_force, f.labor_charge, f.total_service, o.labor_cost as shop_labor_cost) line
  where s.id = p_account and s.id in (select * from private.my_accounts()) $$;
