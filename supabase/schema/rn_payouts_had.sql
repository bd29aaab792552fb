-- What the bank has had of a week, by territory. Only pages up to 1.2.0 ask for it.
-- A row with `copied` has the territory's own list: as the caller has copied it or, if the caller hasn't, as the first person did. A row without
-- `copied` has payouts of the territory that went with another list, for instance because their store has moved since. Those that the caller's copy
-- of the territory's own list has, too, are left out. If several people have copied such a payout, the caller's copy counts, or else the highest
-- amount.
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
