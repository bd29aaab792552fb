-- What a territory's calls need of each part, for the stock order. It runs with its owner's rights, because not everybody who builds the order can
-- read calls and planned calls. Parts of which the van has enough are answered, too: the page subtracts the van's stock (`on_hand`). Drivers take
-- nothing from the van. So of a part that they deliver, `on_hand` is at most what the van's own calls need.
create or replace function rn_stock_order_suggest(p_territory uuid, p_from date, p_days integer, p_pct numeric) returns jsonb
language plpgsql stable security definer set search_path = public, pg_temp as $$
declare
  its constant uuid := (select id from territories where id = p_territory and distributor_id = private.my_distributor());
begin
  perform private.check(private.may('build_stock_order'), 'Your role does not build the stock order.');
  return (
    select coalesce(jsonb_agg(jsonb_build_object(
      'part_no', part_no, 'description', coalesce(v.description, d.description), 'case_qty', coalesce(v.case_qty, d.case_qty),
      'committed', coalesce(v.committed, 0) + coalesce(d.committed, 0), 'forecast', coalesce(v.forecast, 0) + coalesce(d.forecast, 0),
      'on_hand', case when d.part_no is null then v.on_hand else least(coalesce(v.on_hand, 0), coalesce(v.committed + v.forecast, 0)) end)
      order by part_no), '[]')
    from private.load_demand(its, p_from, p_days, p_pct) v full join private.load_demand(its, p_from, p_days, p_pct, true) d using (part_no)
    where coalesce(v.committed, 0) + coalesce(v.forecast, 0) + coalesce(d.committed, 0) + coalesce(d.forecast, 0) > 0);
end $$;
