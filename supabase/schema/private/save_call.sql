-- Writes a call with its lines, for functions that have locked the call. Parameters and answer are those of `rn_visit_save`.
-- The save writes `heard_until`: up to when the page knew what the store had turned down. What the store turns down after that comes
-- off the call's order (`private.owed`).
-- The save writes every column that it names, and leaves the others as they are: a page that is older than a column doesn't name it.
create or replace function private.save_call(p_visit jsonb, p_lines jsonb, p_seen timestamptz, p_gone uuid[]) returns jsonb language plpgsql as $$
declare
  sent rn_visits := jsonb_populate_record(null::rn_visits, p_visit);
  call rn_visits;
  columns text[];
begin
  perform private.check(jsonb_array_length(coalesce(nullif(p_lines, 'null'), '[]')) <= 2000, 'A call has at most 2,000 lines.');
  sent.id := private.standing_call(sent.id);
  sent.account_id := private.standing_store(sent.account_id);
  select * into call from rn_visits where id = sent.id for no key update;
  -- This save has landed before. `visited_by` is compared, too, because somebody else may have saved at the very same moment.
  if call.updated_at = sent.updated_at and call.visited_by is not distinct from sent.visited_by then
    return jsonb_build_object('visit', call, 'newer', null);
  end if;
  if call.updated_at = sent.updated_at or private.is_overtaken(sent.updated_at, call.updated_at) or call.updated_at <> p_seen then
    return jsonb_build_object('visit', call,
      'newer', (select coalesce(jsonb_agg(l order by sort, id), '[]') from rn_visit_lines l where visit_id = call.id),
      'by', case when call.visited_by <> auth.uid() then rn_person_name(call.visited_by) end, 'now', now());
  end if;

  p_visit := coalesce(p_visit, '{}') || jsonb_build_object('id', sent.id, 'account_id', sent.account_id,
    -- An older page sends no `heard_until`: it knows of nothing that has happened since the call was last saved.
    'heard_until', coalesce(greatest(sent.heard_until, call.heard_until), call.updated_at));
  columns := array(select quote_ident(name) from jsonb_object_keys(p_visit) name where to_jsonb(sent) ? name);
  execute format('insert into rn_visits (%s) select %1$s from jsonb_populate_record(null::rn_visits, $1)
    on conflict (id) do update set (%s) = (select %2$s from jsonb_populate_record(null::rn_visits, $1)) returning *',
    array_to_string(columns, ', '),
    -- `distributor_id` isn't written again: it is part of a key that documents refer to. Such an update would wait for a document that is just being
    -- made, and that one waits for this save.
    (select string_agg(name, ', ') from unnest(columns) name where name not in ('id', 'distributor_id')))
  into call using p_visit;

  delete from rn_visit_lines
  where visit_id = call.id and id not in (select id from jsonb_populate_recordset(null::rn_visit_lines, p_lines))
    -- A line that somebody else has added meanwhile stays, unless this save has a line for the same part.
    and (p_gone is null or id = any (p_gone) or part_no in (select part_no from jsonb_populate_recordset(null::rn_visit_lines, p_lines)));
  perform private.write_rows('rn_visit_lines', (
    select jsonb_agg(l || jsonb_build_object('distributor_id', call.distributor_id, 'visit_id', call.id))
    from jsonb_array_elements(p_lines) l), 'id');
  return jsonb_build_object('visit', call, 'newer', null);
end $$;
