-- What a shelf line costs and sells at, for each service and each container. The accounts page computes the same figures while somebody types, in
-- `accounts/shelf/pricing.ts`: whoever changes one has to change the other.
--   markup, labor_rate  the line's own or, without one, the default
--   is_withheld         whether the reader may not see the cost. Then the retail price is only answered if somebody has typed it
-- A figure that can't be known is null. Only the incentive for a container is rounded, because it is billed.
-- Multiply before you divide: a third times three comes out below one, and could be rounded down by a cent. `offset 0` has Postgres compute the
-- retail price once, and not for each figure that needs it.
create or replace function rn_line_figures(cost numeric, size_gallons numeric, qts_per_service numeric, advisor numeric, tech numeric, alt numeric,
  container_incentive numeric, additional_parts numeric, retail_price numeric, markup numeric,
  labor_time numeric, labor_rate numeric, labor_price numeric, is_withheld boolean default false)
returns table (services_per_container numeric, incentive_per_container numeric, incentive_per_service numeric, cost_per_service numeric,
  cost_with_incentives numeric, container_cost_with_incentives numeric, retail_parts numeric, markup_in_force numeric, labor_charge numeric,
  labor_rate_in_force numeric, total_service numeric, revenue_per_container numeric)
language sql immutable as $$
  select s.services, i.billed, i.a_service, c.a_service, c.basis, cost + coalesce(i.billed, 0), r.retail,
    case when cost is null then null when retail_price is null then markup when c.basis > 0 then (retail_price - c.basis) / c.basis end,
    w.charge,
    case when labor_price is null then labor_rate when labor_time > 0 then labor_price / labor_time end,
    t.a_service, t.a_service * s.held / s.used
  from (select case when coalesce(advisor, tech, alt) is not null then coalesce(advisor, 0) + coalesce(tech, 0) + coalesce(alt, 0) end as pot,
               case when size_gallons > 0 and qts_per_service > 0 then size_gallons * 4 / qts_per_service end as services,
               case when size_gallons > 0 and qts_per_service > 0 then size_gallons * 4 else 1 end as held,
               case when size_gallons > 0 and qts_per_service > 0 then qts_per_service else 1 end as used) s,
  lateral (select coalesce(container_incentive, round(s.pot * s.held / s.used, 2)) as billed) b,
  lateral (select b.billed, b.billed * s.used / s.held as a_service) i,
  lateral (select cost * case when qts_per_service > 0 then qts_per_service else 1 end / greatest(coalesce(size_gallons, 0) * 4, 1) as a_service) p,
  lateral (select p.a_service, p.a_service + coalesce(i.a_service, 0) as basis) c,
  lateral (select case when cost is not null then coalesce(retail_price, c.basis * (1 + markup))
                       when is_withheld then retail_price end as retail offset 0) r,
  lateral (select coalesce(labor_price, labor_time * labor_rate) as charge) w,
  lateral (select case when is_withheld and r.retail is null then null
             when coalesce(r.retail, w.charge, additional_parts) is not null
             then coalesce(r.retail, 0) + coalesce(additional_parts, 0) + coalesce(w.charge, 0) end as a_service) t $$;
