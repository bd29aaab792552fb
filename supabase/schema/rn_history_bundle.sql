-- Answers one part of the history of earlier years, as far as the caller may read it. Pages draw the first part while the second, many times as
-- large, is on its way.
--   `vm`  what each dealer bought in each month; its manufacturer and its group are those of its last row
--   `rv`  what each dealer reported selling, by year and product
-- Each dealer is a list of values without names: repeated for every dealer and product, names would multiply the megabytes. The last value is what
-- the dealer's store is called today.
create or replace function rn_history_bundle(p_part text) returns json language sql stable as $$
  select case p_part
    when 'vm' then (
      select coalesce(json_agg(json_build_array(l.territory_code, coalesce(a.territory_id, l.territory_id), l.dealer_name, l.account_id, coalesce(s.segment, l.segment), l.manufacturer,
                                                l.dealer_group, d.months, d.visits, d.cost, a.name) order by d.first), '[]')
      from (
        select min(id) as first, max(id) as last, array_agg(year * 100 + month) as months, array_agg(visits) as visits, array_agg(cost) as cost
        from rn_history_months group by territory_code, dealer_name) d
      join rn_history_months l on l.id = d.last
      left join private.segments() s on s.account_id = l.account_id
      left join accounts a on a.id = l.account_id)
    when 'rv' then (
      select coalesce(json_agg(json_build_array(territory_code, coalesce(a.territory_id, d.territory_id), dealer_name, account_id, products, a.name)
                               order by first), '[]')
      from (
        select territory_code, territory_id, dealer_name, account_id, min(id) as first,
               json_agg(json_build_array(year, product_code, product_name, monthly, total, price, units, unit_cost) order by id) as products
        from rn_history_products group by territory_code, territory_id, dealer_name, account_id) d
      left join accounts a on a.id = d.account_id) end $$;
