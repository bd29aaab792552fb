-- Saves a call and makes all of its paper. If a document is refused, none is made, but the save stays, because it is the rep's work. If somebody else
-- has saved the call since it was `seen`, nothing is written, and the answer is that of `rn_visit_save`. Any other answer is described in the page's
-- `data/raise.ts`.
--   p_docs      the documents in the order in which they are made, each with `head` and `lines`, and with `ink` if it was signed without signal. A
--               head without a `kind` names an existing document, which is submitted to the warehouse if the head has the status `ordered`
--   p_beside    existing documents that stay as they are: the rep was shown them, and wants new ones beside them
--   p_save      `visit`, `lines`, `seen` and `gone` as `rn_visit_save` takes them, and `levels` and `joining` as `private.save_shelf` does. For a
--               finished call only `seen`, and the `lines` with lost sales. Null for paper that was held on the device
--   p_requests  special orders to request
create or replace function private.raise_paper(p_visit uuid, p_docs jsonb, p_beside uuid[], p_save jsonb, p_requests jsonb)
returns jsonb language plpgsql as $$
declare
  answer jsonb := '{}';
  asked jsonb;
  doc record;
  raised jsonb := '[]';
  -- Documents that the save doesn't change: those that were signed without signal, because their signature is written only after this, and
  -- `p_beside`.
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
    -- New documents get their numbers at the end of the request (`private.number_paper`).
    perform set_config('fieldhand.numbers', 'last', true);
    for asked in select d from jsonb_array_elements(p_docs) with ordinality a (d, nth) order by nth loop
      select * into doc from private.raise_document(p_visit, asked, coalesce(p_beside, '{}'));
      raised := raised || jsonb_build_object('id', doc.id, 'made', doc.made, 'sent', exists (
        select from rn_invoices where id = doc.id and ordered_at = (asked -> 'head' ->> 'ordered_at')::timestamptz));
    end loop;
  exception when others then
    if not private.is_refusal(sqlstate) then raise; end if;
    -- Only the new paper is taken back. The save stays, and the call's existing paper follows it.
    return answer || jsonb_build_object('refused', jsonb_build_object('kind', asked -> 'head' -> 'kind', 'why', sqlerrm),
      'followed', private.follow_call(p_visit, fixed));
  end;
  answer := answer || jsonb_build_object('followed', private.follow_call(p_visit, fixed));
  -- New paper may make the call's paper bill more than the call orders. If so, the people who made the documents that can't change any more are told.
  -- `made` is also true for a document that had landed before. If that is signed by now, these people were told when it landed.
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
    -- The document to show next: if any was made, the invoice before the others; otherwise the first that was asked for.
    'paper', rn_paper((
      select id from rows from (jsonb_to_recordset(raised) as (id uuid, made boolean)) with ordinality r (id, made, nth) join rn_invoices using (id)
      order by made desc, case when made then array_position('{product,credit,oem}', kind) end, nth limit 1)));
end $$;
