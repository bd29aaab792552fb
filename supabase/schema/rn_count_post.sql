-- Posts a count: the place then holds what was counted there. Answers `hand`, what it holds now. If the stock of a counted part has changed since the
-- sheet was opened, nothing is written, and `moved` answers which parts have changed, and by how much.
-- `p_lines`: the rows of the count sheet, each with `part_no`, `counted` (null if it was not counted) and `seen`, the stock that the sheet has shown,
-- by each spelling of the part number, such as `{"0012": 3, "12": 1}`.
create or replace function rn_count_post(p_id uuid, p_location uuid, p_lines jsonb) returns jsonb
language plpgsql as $$
declare
  moved jsonb;
begin
  perform private.hold();
  perform private.check(p_location = any (private.covered_locations()), 'This stock location is outside your reach.');
  perform private.hold_location(p_location);
  -- Rows that an earlier press has posted are done, whatever has moved since then.
  p_lines := (
    select coalesce(jsonb_agg(l), '[]') from jsonb_array_elements(p_lines) l
    where (l ->> 'counted')::numeric = (
      select counted from rn_stock_moves where stock_doc_id = p_id and part_no = l ->> 'part_no' order by occurred_at desc limit 1) is not true);
  select jsonb_agg(jsonb_build_object('part_no', part_no, 'by', held - own - was) order by part_no) into moved
  from private.counted_rows(p_location, p_id, p_lines) where held - own <> was;
  if moved is null then
    insert into rn_stock_docs (id, distributor_id, location_id, kind, status, notes)
    select p_id, private.my_distributor(), p_location, 'count', 'posted',
           format('%s counted, %s adjusted', count(*), count(*) filter (where counted <> held))
    from private.counted_rows(p_location, p_id, p_lines)
    on conflict (id) do nothing;
    perform private.adjust(p_id, p_location, p_lines);
  end if;
  return jsonb_build_object('moved', moved, 'hand', private.on_hand(p_location));
end $$;
