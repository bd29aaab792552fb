-- Saves documents that were made without signal, then their signatures, payments and handovers. All of this is one transaction, so nobody else can
-- change in between what the store has signed for.
--   p_docs  as `rn_paper_raise` takes them, each also with its `payment` and `submit` as `rn_sign` takes them. `cleared`: signatures that were
--           cleared on the device, each with its `ink_id` and `payment_id`
--   p_seal  names the van that has given the goods (`rn_van_seals`)
-- Answers like `rn_paper_raise`, and also
--   refused  the kind of the document that was refused, and why. Without a `step`, no document was saved. With one, all of them were, but this one
--            and those after it aren't signed, and the device keeps their signatures
--   cleared  documents whose signature had landed before and was cleared since. It isn't put on again
--   waiting  money that was paid on void documents. It pays the store's next invoice
create or replace function rn_paper_land(p_visit uuid, p_docs jsonb, p_seal text default null) returns jsonb language plpgsql as $$
declare
  cleared uuid[];
  answer jsonb;
  asked jsonb;
  id uuid;
  step text;
begin
  -- From here on nobody else changes what these documents say.
  perform private.enter_store((p_docs -> 0 -> 'head' ->> 'account_id')::uuid);
  perform private.lock_call(private.standing_call(p_visit));
  -- Signatures that were cleared on the device are taken off, if they had landed before.
  perform private.take_back(private.standing_call(p_visit), p_docs);
  -- A signed document may have to get new ids and become a document of its own (`private.beside`). If its signature had landed before and was cleared
  -- in the database since, it is saved without one.
  select jsonb_agg(case when is_cleared then d || '{"ink": null, "payment": null, "submit": null}' else d end order by nth),
    coalesce(array_agg((d -> 'head' ->> 'id')::uuid) filter (where is_cleared), '{}')
  into p_docs, cleared
  from jsonb_array_elements(p_docs) with ordinality a (sent, nth)
  cross join lateral (select private.beside(sent) as d) b
  cross join lateral (select private.was_cleared((d -> 'head' ->> 'id')::uuid, d -> 'ink') as is_cleared) c;
  -- Until the end of this transaction, goods come off the van that the seal names (`private.giving_territory`).
  perform set_config('fieldhand.van', private.van_named(p_seal, (
    select coalesce(max((d #>> '{ink,signed_at}')::timestamptz), now()) from jsonb_array_elements(p_docs) d))::text, true);
  answer := private.raise_paper(p_visit, p_docs, '{}', null, '[]') || jsonb_build_object('cleared', cleared);
  if answer ? 'refused' then return answer; end if;
  -- All documents are saved now. Their signatures, payments and handovers follow one by one.
  for asked, id in
    select d, (answer -> 'docs' -> (nth - 1)::int ->> 'id')::uuid from jsonb_array_elements(p_docs) with ordinality a (d, nth) order by nth
  loop
    continue when jsonb_build_array(asked -> 'ink', asked -> 'payment', asked -> 'submit') <@ '[null]';
    begin
      perform rn_sign(jsonb_build_array(jsonb_build_object('id', id)), nullif(asked -> 'ink', 'null'), nullif(asked -> 'payment', 'null'),
        nullif(asked -> 'submit', 'null'));
    exception when others then
      if not private.is_refusal(sqlstate) then raise; end if;
      get stacked diagnostics step = pg_exception_detail;
      answer := answer || jsonb_build_object('refused', jsonb_build_object('kind', asked -> 'head' -> 'kind', 'step', step, 'why', sqlerrm));
      exit;
    end;
  end loop;
  answer := answer || jsonb_build_object('waiting', (
    select coalesce(jsonb_agg(w order by w.created_at, w.id), '[]') from rn_waiting_money w where account_id = private.this_store()));
  return private.number_paper(answer);
end $$;
