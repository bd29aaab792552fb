-- As `private.payouts_had`, by territories: as the caller has copied its list, or else whoever did first (`copied`); and what went with another list, unless the caller's
-- copy of this one has it, too. Where several had it, one's own tells of it, or else the one with the most.
create or replace function rn_payouts_had(p_week date) returns table (territory_id uuid, payouts jsonb, copied boolean) language sql stable as $$
  with copy as materialized (
    select *, row(c.territory_id, copied_by)::text as list from rn_payout_copies c where week_ending = p_week
  ), told as (
    select distinct on (territory_id) territory_id, list from copy order by territory_id, copied_by is not distinct from auth.uid() desc, copied_at
  ), had as materialized (
    select *, list in (select list from copy) as is_here from private.payouts_had(p_week)
  ), other as (
    select distinct on (key) * from had h
    where not is_here and not exists (select from had own where own.key = h.key and own.copied_by = auth.uid() and own.is_here)
    order by key, copied_by is not distinct from auth.uid() desc, amount desc
  )
  select t.territory_id, coalesce(jsonb_agg(payout) filter (where key is not null), '[]'), true
  from told t left join had using (list) group by t.territory_id
  union all
  select territory_id, jsonb_agg(payout), false from other group by territory_id $$;
