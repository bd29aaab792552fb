-- Records lost sales on a finished call: what the van lacked comes off its order. Nothing else is saved, because the sheet of such a call is
-- read-only. `lost`: the `lines` with lost sales, and `seen`, the call's `updated_at` when the page read it. If somebody has saved the call since,
-- nothing is written, and `newer` has the lines on file, as in the answer of `rn_visit_save`.
create or replace function private.lose_sales(call uuid, lost jsonb) returns jsonb language plpgsql as $$
declare
  stands rn_visits;
begin
  select * into stands from rn_visits where id = call for no key update;
  if stands.updated_at <> (lost ->> 'seen')::timestamptz
    or exists (select from jsonb_array_elements(lost -> 'lines') l
               where not exists (select from rn_visit_lines where visit_id = call and id = (l ->> 'id')::uuid)) then
    return jsonb_build_object('visit', stands, 'newer', (
      select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_visit_lines l where visit_id = call));
  end if;
  update rn_visit_lines l set ordered = s.ordered, lost_qty = s.lost_qty, lost_unit_value = s.lost_unit_value
  from jsonb_populate_recordset(null::rn_visit_lines, lost -> 'lines') s
  where l.id = s.id and (l.ordered, l.lost_qty, l.lost_unit_value) is distinct from (s.ordered, s.lost_qty, s.lost_unit_value);
  return jsonb_build_object('visit', stands, 'newer', null);
end $$;
