-- Refuses a count after which the place would not hold what was counted, because stock has moved since the count was begun.
create or replace function private.guard_count() returns trigger
language plpgsql set search_path = public, pg_temp as $$
declare
  outdated text;
begin
  select string_agg(r.part_no, ', ' order by r.part_no) into outdated
  from (
    select location_id, jsonb_agg(jsonb_build_object('part_no', part_no, 'counted', counted)) as sheet
    from written where reason = 'count' and counted is not null group by location_id
  ) w, private.counted_rows(w.location_id, null, w.sheet) r
  where r.held <> r.counted;
  perform private.check(outdated is null,
    format('Stock has moved since this count was begun: %s. Empty those boxes, post the rest, and count them again.', outdated));
  return null;
end $$;
