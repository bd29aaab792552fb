-- What happens to a signature that has landed without the device knowing it, because the answer was lost.
set local check_function_bodies = off;

-- Takes signatures off a call's documents, with the payments that were made with them. They were cleared on a device, but had landed before that, and
-- the answer was lost. Once the goods have been handed over, the signature and its payment stay.
-- `docs`: as `rn_paper_land` takes them. Their `cleared` names the signatures and payments.
create function private.take_back(call uuid, docs jsonb) returns void language plpgsql as $$
declare
  taken jsonb := jsonb_path_query_array(docs, '$[*].cleared[*]');
begin
  update rn_invoices set signature = null, signed_on_paper = false
  where visit_id = call and delivered_at is null and status <> 'void'
    and ink_id in (select t.ink_id from jsonb_to_recordset(taken) t (ink_id uuid));
  perform private.restate(p.id, null)
  from jsonb_to_recordset(taken) t (payment_id uuid) join rn_payments p on p.id = payment_id join rn_invoices i on i.id = invoice_id
  where i.delivered_at is null and i.signed_at is null and not private.is_booked(p);
end $$;

-- Answers a document from a device (`head`, `lines`, `ink`) as it is to be saved. A signature stays with the lines that it was given for. If the
-- document has landed before, and by now is void, at another store, or has other lines that can't change any more, the signed one gets new ids and
-- becomes a document of its own. The new ids are made from the old ones, so they are the same each time it is sent.
-- `private.store_of` also finds documents at stores that the caller may not read.
create or replace function private.beside(asked jsonb) returns jsonb language plpgsql as $$
declare
  paper uuid := (asked -> 'head' ->> 'id')::uuid;
begin
  while asked -> 'ink' <> 'null' and not private.was_cleared(paper, asked -> 'ink') and (
    -- The signed document has landed under its new id before, and stays there, even if the document with the old id can be changed again by now.
    private.store_of(md5(paper::text)::uuid) is not null or
    private.store_of(paper) <> private.this_store() or exists (
      select from rn_invoices where id = paper and (ink_id = (asked -> 'ink' ->> 'ink_id')::uuid) is not true
        and (status = 'void'
          -- The document with the old id is a driver's delivery by now, but these goods were handed over by the rep. `private.follow_call` then takes
          -- them off the delivery, if that can still change.
          or ordered_at is not null and asked #>> '{head, status}' is distinct from 'ordered'
          or private.state_of_lines(id) <> 'open' and not private.bills(id, asked -> 'lines'))))
  loop
    paper := md5(paper::text);
    asked := jsonb_set(asked, '{head, id}', to_jsonb(paper)) || jsonb_build_object('lines', (
      select coalesce(jsonb_agg(l || jsonb_build_object('id', md5(l ->> 'id')::uuid, 'invoice_id', paper) order by nth), '[]')
      from jsonb_array_elements(asked -> 'lines') with ordinality a (l, nth)));
  end loop;
  return asked;
end $$;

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
