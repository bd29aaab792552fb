create or replace function private.on_hand(place uuid) returns jsonb language sql stable as $$
  select coalesce(jsonb_agg(jsonb_build_object('part_no', part_no, 'on_hand', on_hand, 'last_moved', last_moved) order by part_no), '[]')
  from rn_stock_on_hand where location_id = place $$;
