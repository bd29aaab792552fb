-- What a call still owes, each part with its number: its paper may all be signed, and the call goes on.
create or replace function rn_call_owes(p_visit uuid) returns jsonb language sql stable as $$
  select coalesce(jsonb_agg(jsonb_build_object('part_no', l.part_no, 'qty', o.qty) order by l.sort, l.id), '[]')
  from private.owed(p_visit) o join rn_visit_lines l on l.id = o.line where o.qty <> 0 $$;
