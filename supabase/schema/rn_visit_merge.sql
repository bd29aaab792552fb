-- Merges the calls `p_others` into the call `p_kept`, which keeps its own lines. Parts that it lacks come from the first of the others that has them.
-- The notes of all are kept. All have to be open calls at one store. Refuses if one of `p_others` has paper that isn't void.
-- Answers the call as `visit`, how many lines were `moved` to it and how many were `dropped`, and `followed`: what became of its paper
-- (`private.follow_call`). Sent again, it finds nothing to merge, and answers only the call.
-- Goods that the store has turned down stay off the order (`private.take_off`).
-- What else people have typed about a call is kept, too: where the kept call has nothing, that of the first of the others that has it.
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
