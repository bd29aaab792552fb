-- What people have typed about a call as a whole: all columns but those that are named here. A new column counts as typed, too.
create function private.typed_about(call rn_visits) returns jsonb language sql stable parallel safe as $$
  select to_jsonb(call) - '{id,distributor_id,account_id,account_name,territory_id,source,status,visited_by,outcome,carried_by_rep,merged,unread,
    created_at,updated_at,heard_until}'::text[] $$;

-- As before. The save writes every column that it names, and leaves the others as they are: a page that is older than a column doesn't name it.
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

-- As before. What else people have typed about a call is kept, too: where the kept call has nothing, that of the first of the others that has it.
create or replace function rn_visit_merge(p_kept uuid, p_others uuid[]) returns jsonb language plpgsql as $$
declare
  answer jsonb;
  -- What was typed only on the others, by column, and the names of these columns.
  lacking jsonb;
  columns text;
begin
  -- If somebody else has merged this call into another one meanwhile, that one is kept.
  p_kept := private.standing_call(p_kept);
  p_others := array_remove(p_others, p_kept);
  perform private.enter_store((select account_id from rn_visits where id = p_kept));
  perform private.lock_call(id) from (select unnest(p_others || p_kept) as id order by 1) c;
  p_others := array(select id from unnest(p_others) with ordinality o (id, nth) join rn_visits using (id) order by nth);
  if p_others = '{}' then return jsonb_build_object('visit', (select to_jsonb(v) from rn_visits v where id = p_kept)); end if;
  perform private.check(not exists (select from rn_invoices where visit_id = any (p_others) and status <> 'void'),
    'A document was raised on one of them meanwhile.');
  perform private.take_off(id) from unnest(p_kept || p_others) id;

  with line as (
    select l.id, visit_id, row_number() over (
      partition by private.part_of(product_id, part_no, distributor_id)
      order by array_position(p_kept || p_others, visit_id), sort, l.id) as nth
    from rn_visit_lines l where visit_id = any (p_kept || p_others)
  ), moving as (
    update rn_visit_lines l set visit_id = p_kept from line where line.id = l.id and line.visit_id <> p_kept and nth = 1 returning l.id
  )
  select jsonb_build_object('moved', (select count(*) from moving), 'dropped', count(*) filter (where visit_id <> p_kept and nth > 1))
  into answer from line;

  -- With a later `updated_at`, pages that have the call open notice that more has come onto it. It is only a millisecond later, so a draft of the
  -- call still counts as newer. Later saves of the other calls go here (`private.take_along`).
  update rn_visits kept set updated_at = updated_at + interval '1 millisecond',
    notes = (select string_agg(btrim(v.notes), e'\n' order by array_position(p_kept || p_others, v.id))
             from rn_visits v where v.id = any (p_kept || p_others) and btrim(v.notes) <> '')
  where id = p_kept;
  perform private.check(found, 'That store is outside your reach.');
  -- The notes are joined already. The reason why a call sold nothing stays with that call, because its outcome does, too.
  select jsonb_object_agg(name, value order by array_position(p_others, v.id) desc), string_agg(distinct quote_ident(name), ', ')
  into lacking, columns
  from rn_visits kept, rn_visits v, jsonb_each(private.typed_about(v) - '{notes,outcome_reason}'::text[]) field (name, value)
  where kept.id = p_kept and v.id = any (p_others) and value <> 'null' and private.typed_about(kept) -> name = 'null';
  if lacking is not null then
    execute format('update rn_visits set (%s) = (select %1$s from jsonb_populate_record(null::rn_visits, $1)) where id = $2', columns)
    using lacking, p_kept;
  end if;
  perform private.take_along(p_kept, p_others);
  delete from rn_visits where id = any (p_others);
  answer := answer || jsonb_build_object('followed', private.follow_call(p_kept));
  return answer || jsonb_build_object('visit', (select v from rn_visits v where id = p_kept));
end $$;

-- As before. Calls are compared by all that people have typed about them (`private.typed_about`).
create or replace function rn_account_copy(p_id uuid, p_kept uuid) returns jsonb language sql stable as $$
  with calls as materialized (
    select v.account_id, v.visit_date, l.lines, private.typed_about(v) || jsonb_build_object('notes', coalesce(notes, ''), 'lines', l.lines) as says
    from rn_visits v
    cross join lateral (
      select jsonb_agg(line order by line) as lines
      from (
        select to_jsonb(l) - '{id,distributor_id,visit_id,account_id,part_no,product_id,suggested,sort,lost_week,delivered}'::text[] || jsonb_build_object(
          'part', private.part_of(product_id, part_no, distributor_id), 'note', coalesce(note, '')) as line
        from rn_visit_lines l where visit_id = v.id) said) l
    where v.account_id in (p_id, p_kept))
  select jsonb_build_object(
    'calls', case when bool_or(lines is not null) then count(*) else 0 end,
    'kept', (select count(*) from calls where account_id = p_kept),
    'alone', coalesce(jsonb_agg(visit_date order by visit_date) filter (
      where p_kept = p_id or says not in (select says from calls where account_id = p_kept)), '[]'))
  from calls where account_id = p_id $$;
