-- Which product a part number means, by each way to write it (`k`, as `private.part_key` answers it). If a number fits several products, it means the
-- one whose `part_no` it is, or else the one whose `part_short` it is. Products whose number has other leading zeros come last, because two products
-- may have numbers that differ in nothing else. `ambiguous`: several products fit equally well.
create or replace view rn_part_canon with (security_invoker = true) as
with form as (
  select distributor_id, id, part_no, description, part_no as written, 1 as tier from rn_products
  union all
  select distributor_id, id, part_no, description, part_short, 2 from rn_products
), key as (
  select distributor_id, id, part_no, description, private.part_name(null, written) as name, s.k, s.tier
  from form, lateral (
    select private.part_key(written), form.tier union all
    select zeros || private.part_name(null, written), 3 from (values (''), ('0'), ('00')) z (zeros)) s (k, tier)
), best as (
  select *, min(tier) over (partition by distributor_id, name, k) as top from key where name <> ''
)
select distinct on (distributor_id, name, k) distributor_id, k, id as product_id, part_no, description,
       min(id::text) over w <> max(id::text) over w as ambiguous, name
from best where tier = top
window w as (partition by distributor_id, name, k)
order by distributor_id, name, k, best.part_no, id;
