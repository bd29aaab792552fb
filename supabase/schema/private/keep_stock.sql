-- Keeps `private.stock` up to date with the movements. Whoever moves stock at a place locks the place first. Otherwise two people could each wait for
-- a part that the other one has locked, and a sum that is computed anew could miss a movement. Vans are locked before the warehouse, because a load
-- moves the stock of its van first.
create or replace function private.keep_stock() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  places uuid[];
  parts text[];
begin
  if tg_op = 'INSERT' then
    perform from rn_stock_locations where id in (select location_id from written) order by kind, id for no key update;
    insert into private.stock as s (location_id, part_no, qty, last_moved, known)
    select location_id, part_no, sum(qty), max(occurred_at) filter (where qty <> 0), bool_or(private.tells_stock(reason, qty)) from written group by 1, 2
    on conflict (location_id, part_no) do update set
      qty = s.qty + excluded.qty, last_moved = greatest(s.last_moved, excluded.last_moved), known = s.known or excluded.known;
    return null;
  end if;

  if tg_op = 'DELETE' then
    select array_agg(location_id), array_agg(part_no) into places, parts from (select distinct location_id, part_no from was) m;
  else
    -- Most updates only remove the id of a deleted document or product, which changes no sum.
    select array_agg(location_id), array_agg(part_no) into places, parts
    from (
      select distinct m.location_id, m.part_no
      from was join written n using (id), lateral (values (was.location_id, was.part_no), (n.location_id, n.part_no)) m (location_id, part_no)
      where (was.location_id, was.part_no, was.qty, was.reason, was.occurred_at)
        is distinct from (n.location_id, n.part_no, n.qty, n.reason, n.occurred_at)) m;
  end if;
  if places is null then return null; end if;
  perform from rn_stock_locations where id = any (places) order by kind, id for no key update;
  delete from private.stock s using unnest(places, parts) m (location_id, part_no)
  where s.location_id = m.location_id and s.part_no = m.part_no;
  insert into private.stock (location_id, part_no, qty, last_moved, known)
  select location_id, part_no, sum(qty), max(occurred_at) filter (where qty <> 0), bool_or(private.tells_stock(reason, qty))
  from unnest(places, parts) m (location_id, part_no) join rn_stock_moves using (location_id, part_no) group by 1, 2;
  return null;
end $$;
