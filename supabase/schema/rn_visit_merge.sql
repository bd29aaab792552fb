-- Makes one of several calls that are still being counted. The first one's figures stand; of the parts that it lacks the others give their lines,
-- in the order in which they are named, and what was noted on them goes along. Answers the `visit` as it stands, how many lines were `moved` and
-- how many `dropped`, and `followed`, what became of its paper. Sent again it finds nothing left to merge and answers the call alone.
-- Of each what is off its order stays off it.
create or replace function rn_visit_merge(p_kept uuid, p_others uuid[]) returns jsonb language plpgsql as $$
declare
  answer jsonb;
begin
  -- Somebody else may have merged it meanwhile.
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

  -- Whoever has the call open elsewhere learns that more has come onto it, and saves of the others go here. A draft of it stays the newer one.
  update rn_visits kept set updated_at = updated_at + interval '1 millisecond',
    notes = (select string_agg(btrim(v.notes), e'\n' order by array_position(p_kept || p_others, v.id))
             from rn_visits v where v.id = any (p_kept || p_others) and btrim(v.notes) <> '')
  where id = p_kept;
  perform private.check(found, 'That store is outside your reach.');
  perform private.take_along(p_kept, p_others);
  delete from rn_visits where id = any (p_others);
  answer := answer || jsonb_build_object('followed', private.follow_call(p_kept));
  return answer || jsonb_build_object('visit', (select v from rn_visits v where id = p_kept));
end $$;
