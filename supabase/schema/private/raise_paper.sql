-- Saves a call and raises all of its paper. What is refused takes the paper back, never the save, which is the rep's work.
--   p_docs      in the order in which they are made, each with `head`, `lines` and `ink` as a device holds them. A head with nothing but an id
--               is a standing document for which the call orders nothing any more
--   p_beside    documents that were shown and stay as they are, with new ones beside them for what is ordered beyond
--   p_save      `visit`, `lines`, `seen`, `gone` as `rn_visit_save` takes them, and of the shelf `levels` and `joining`. Of a call that is only
--               looked at `seen` and the `lines` that lost a sale. Null for paper that was held
--   p_requests  special orders to ask for
create or replace function private.raise_paper(p_visit uuid, p_docs jsonb, p_beside uuid[], p_save jsonb, p_requests jsonb)
returns jsonb language plpgsql as $$
declare
  answer jsonb := '{}';
  asked jsonb;
  doc record;
  raised jsonb := '[]';
  -- What is signed for isn't changed while its ink is on its way, nor is paper that was shown and stays as it is.
  fixed constant uuid[] := array(select (d -> 'head' ->> 'id')::uuid from jsonb_array_elements(p_docs) d where d -> 'ink' <> 'null')
    || coalesce(p_beside, '{}');
begin
  perform private.enter_store((coalesce(p_save -> 'visit', p_docs -> 0 -> 'head') ->> 'account_id')::uuid);
  p_visit := private.standing_call(p_visit);
  perform private.lock_call(p_visit);

  if p_save ? 'visit' then
    answer := private.save_call(p_save -> 'visit', p_save -> 'lines', (p_save ->> 'seen')::timestamptz,
      case jsonb_typeof(p_save -> 'gone') when 'array' then array(select jsonb_array_elements_text(p_save -> 'gone')::uuid) end);
  elsif p_save is not null then
    answer := private.lose_sales(p_visit, p_save);
  end if;
  if answer ->> 'newer' is not null then return answer; end if;

  answer := answer || private.save_shelf(p_save -> 'levels', p_save -> 'joining');
  if answer ? 'unshelved' then return answer || jsonb_build_object('followed', private.follow_call(p_visit, fixed)); end if;
  answer := answer || jsonb_build_object('requests', (
    select coalesce(jsonb_agg(jsonb_build_object('part_no', r.part_no, 'said', private.ask_for(r))), '[]')
    from jsonb_populate_recordset(null::rn_special_orders, p_requests) r));

  begin
    perform set_config('fieldhand.numbers', 'last', true);
    for asked in select d from jsonb_array_elements(p_docs) with ordinality a (d, nth) order by nth loop
      select * into doc from private.raise_document(p_visit, asked, coalesce(p_beside, '{}'));
      raised := raised || jsonb_build_object('id', doc.id, 'made', doc.made, 'sent', exists (
        select from rn_invoices where id = doc.id and ordered_at = (asked -> 'head' ->> 'ordered_at')::timestamptz));
    end loop;
  exception when others then
    if not private.is_refusal(sqlstate) then raise; end if;
    -- What stands is the save's matter: paper that is refused doesn't take that back.
    return answer || jsonb_build_object('refused', jsonb_build_object('kind', asked -> 'head' -> 'kind', 'why', sqlerrm),
      'followed', private.follow_call(p_visit, fixed));
  end;
  answer := answer || jsonb_build_object('followed', private.follow_call(p_visit, fixed));
  -- Paper whose ink has landed before was told of then.
  if exists (select from jsonb_to_recordset(raised) as r (id uuid, made boolean) join rn_invoices using (id) where made and signed_at is null) then
    perform private.tell_others(array(
      select (d ->> 'id')::uuid from jsonb_array_elements(answer -> 'followed' -> 'docs') d where d -> 'says' <> '[]'));
  end if;
  raised := (
    select coalesce(jsonb_agg(r || jsonb_build_object('changes', case when r -> 'made' = 'false' then (
      select f -> 'changes' from jsonb_array_elements(answer -> 'followed' -> 'docs') f where f -> 'id' = r -> 'id') end) order by nth), '[]')
    from jsonb_array_elements(raised) with ordinality a (r, nth));
  return answer || jsonb_build_object(
    'visit', (select to_jsonb(v) from rn_visits v where id = p_visit),
    'docs', raised,
    -- What was made comes first, else what was asked for first.
    'paper', rn_paper((
      select id from rows from (jsonb_to_recordset(raised) as (id uuid, made boolean)) with ordinality r (id, made, nth) join rn_invoices using (id)
      order by made desc, case when made then array_position('{product,credit,oem}', kind) end, nth limit 1)));
end $$;
