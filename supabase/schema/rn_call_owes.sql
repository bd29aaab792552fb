-- What a call still owes: the parts that are ordered, but neither billed nor requested, each with `part_no` and `qty`. A call may owe something
-- although all of its paper is signed.
create or replace function rn_call_owes(p_visit uuid) returns jsonb language sql stable as $$
  select coalesce(jsonb_agg(jsonb_build_object('part_no', l.part_no, 'qty', o.qty) order by l.sort, l.id), '[]')
  from private.owed(p_visit) o join rn_visit_lines l on l.id = o.line where o.qty <> 0 $$;
