-- A signature holds for what was shown when it was given, and money that somebody has taken stays as it was.
set local check_function_bodies = off;

-- Whether a document bills just these goods at these prices. How its lines are split or spelled doesn't matter.
create function private.bills(document uuid, lines jsonb) returns boolean language plpgsql as $$
begin
  return not exists (
    select from (
      select qty, l as line from rn_invoice_lines l where invoice_id = document
      union all select -qty, l from jsonb_populate_recordset(null::rn_invoice_lines, lines) l) both_say
    group by private.part_of((select id from rn_products where id = (line).product_id), (line).part_no, private.my_distributor()),
      (line).unit_price, (line).unit_incentive
    having sum(qty) <> 0);
end $$;

-- Ink stands for the lines that it was given for. Its paper may have landed unheard, and be void by now or say something else for good: then it lands
-- beside that, under the same new ids however often it is sent. What is at a store out of reach doesn't show, and is there all the same.
create function private.beside(asked jsonb) returns jsonb language plpgsql as $$
declare
  paper uuid := (asked -> 'head' ->> 'id')::uuid;
begin
  while asked -> 'ink' <> 'null' and not private.was_cleared(paper, asked -> 'ink') and (
    -- It has landed beside this one, which may be open again by now.
    private.store_of(md5(paper::text)::uuid) is not null or
    private.store_of(paper) <> private.this_store() or exists (
      select from rn_invoices where id = paper and (ink_id = (asked -> 'ink' ->> 'ink_id')::uuid) is not true
        and (status = 'void'
          -- A driver would bring it from the building; these goods have been handed over here. What is then left for him follows by itself.
          or status = 'ordered' and asked #>> '{head, status}' is distinct from 'ordered'
          or private.state_of_lines(id) <> 'open' and not private.bills(id, asked -> 'lines'))))
  loop
    paper := md5(paper::text);
    asked := jsonb_set(asked, '{head, id}', to_jsonb(paper)) || jsonb_build_object('lines', (
      select coalesce(jsonb_agg(l || jsonb_build_object('id', md5(l ->> 'id')::uuid, 'invoice_id', paper) order by nth), '[]')
      from jsonb_array_elements(asked -> 'lines') with ordinality a (l, nth)));
  end loop;
  return asked;
end $$;
drop function private.beside_void;

-- Corrects a payment (`stands`) whose document is signed anew, or whose signature was taken off: it becomes what the store has handed over in the end
-- (`paid`), or is deleted if that is nothing.
-- `security definer`: reps may not delete payments, nor change all of them. The sender is noted as the person who took the money, unless `paid` names
-- the one who is noted already: a colleague may send held work.
create or replace function private.restate(stands uuid, paid rn_payments) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  payment rn_payments;
begin
  select * into payment from rn_payments where id = stands;
  perform private.check(payment.account_id in (select * from private.worked_accounts()), 'That store is outside your reach.');
  perform private.check(private.is_admin() or not private.is_turned_in(payment), 'This week has been turned in, so its money can no longer change.');
  if paid.amount is not null then
    update rn_payments set method = paid.method, amount = paid.amount, reference = paid.reference,
      received_by = case received_by when paid.received_by then received_by else auth.uid() end where id = payment.id;
    return;
  end if;
  delete from rn_payments where id = payment.id;
end $$;

-- Records what a store has handed over for a document (`paid`). Answers null, or the amount of a payment that the document had already and that stays
-- in its place. After the handover of the goods, a payment can still be corrected while its week is open, but not be taken back.
-- `was_held`: the document was signed without signal. Then nobody could know what somebody else had taken for the same document, so both payments
-- count.
-- `anew`: the signature replaces one that was on file. Then the payment can also be taken back.
create or replace function private.take_payment(document rn_invoices, paid rn_payments, was_held boolean, anew boolean) returns numeric language plpgsql as $$
declare
  stands rn_payments;
begin
  select * into stands from rn_payments p
  where id = paid.id or invoice_id = document.id and case when was_held
    then moved_from is null and received_by = coalesce(paid.received_by, auth.uid()) else not private.is_booked(p) end
  order by id = paid.id desc, created_at limit 1;
  if stands.id is null then
    insert into rn_payments (id, distributor_id, account_id, territory_id, invoice_id, method, amount, reference, notes, received_on, week_ending,
                             received_by)
    select paid.id, document.distributor_id, document.account_id, coalesce(paid.territory_id, document.territory_id), document.id, paid.method,
           paid.amount, paid.reference, paid.notes, paid.received_on, paid.week_ending, coalesce(paid.received_by, auth.uid())
    where paid.amount is not null;
  elsif document.status = 'void' or document.signature is not null or document.signed_on_paper
    or stands.invoice_id is distinct from document.id or stands.moved_from is not null then
    -- This payment was recorded before, with its signature. It may belong to another document by now.
    return null;
  elsif was_held and private.is_turned_in(stands) and not private.is_admin() then
    return null;
  elsif not was_held and stands.id <> paid.id
    or document.delivered_at is not null and not anew and (paid.amount is null or private.is_turned_in(stands) and not private.is_admin())
    or (stands.method, stands.amount, stands.reference) is not distinct from (paid.method, paid.amount, paid.reference) then
    return stands.amount;
  else
    perform private.restate(stands.id, paid);
  end if;
  return null;
end $$;

-- Signs one document: writes its purchase order number, the payment, the signature and the handover, as far as they were sent. Answers null, or the
-- amount of a payment that the document had already and that stays in its place (`private.take_payment`). If a step is refused, the error has the
-- step's name in `detail`, and the document's id in `hint`.
--   asked     the document as in `p_docs` of `rn_sign`
--   ink       the signature, as in `p_ink`
--   paid      the payment for this document, as in `p_payment`
--   handover  the handover of the goods, as in `p_submit`
--   was_held  whether the document was signed without signal
create or replace function private.sign_document(asked jsonb, ink rn_invoices, paid rn_payments, handover rn_invoices, was_held boolean)
returns numeric language plpgsql as $$
declare
  doc rn_invoices;
  step text := 'po';
  inked boolean;
  has_landed boolean;
  makes_way boolean;
  recorded numeric;
begin
  select * into doc from rn_invoices where id = (asked ->> 'id')::uuid;
  -- If this signature is on file already, somebody may have corrected the purchase order number since. So the number on file is only replaced if the
  -- same device had sent it before (`unheard`).
  if asked ? 'customer_po' and doc.customer_po is distinct from asked ->> 'customer_po'
    and ((doc.ink_id = ink.ink_id) is not true or asked -> 'unheard' @> jsonb_build_array(doc.customer_po)) then
    update rn_invoices set customer_po = asked ->> 'customer_po' where id = doc.id;
  end if;

  step := 'ink';
  inked := doc.signature is not null or doc.signed_on_paper;
  has_landed := inked and doc.ink_id = ink.ink_id;
  -- A signature that was given without signal replaces an earlier one.
  makes_way := inked and doc.status <> 'void' and case when was_held then doc.signed_at < ink.signed_at
    -- With signal, only the very same signature is replaced: its answer was lost, and since then somebody has drawn, written or paid otherwise.
    else doc.ink_id = ink.ink_id and (
      (doc.signature, doc.signed_on_paper, doc.received_by, doc.paid_by)
        is distinct from (ink.signature, coalesce(ink.signed_on_paper, false), ink.received_by, ink.paid_by)
      or exists (select from rn_payments where id = paid.id and case when paid.amount is null then invoice_id = doc.id
          else (invoice_id, method, amount, reference) is distinct from (doc.id, paid.method, paid.amount, paid.reference) end)) end;
  if makes_way then
    perform private.redraw(doc.id, ink.ink_id);
    update rn_invoices set signature = null, signed_on_paper = false where id = doc.id returning * into doc;
    perform private.check(found, 'That store is outside your reach.');
    inked := false;
  end if;

  -- The payment comes before the signature, after which it couldn't change. If held paper has landed before, with this signature, its money may have
  -- been given back since, so it isn't recorded again.
  step := 'payment';
  if paid.id is not null and (was_held and has_landed) is not true then
    recorded := private.take_payment(doc, paid, was_held, makes_way is true);
  end if;

  step := 'ink';
  if ink.signed_at is not null and doc.status <> 'void' and (inked and (was_held or doc.ink_id = ink.ink_id)) is not true then
    update rn_invoices set signature = ink.signature, signed_on_paper = coalesce(ink.signed_on_paper, false), signed_at = ink.signed_at,
      received_by = ink.received_by, paid_by = ink.paid_by, ink_id = ink.ink_id
    where id = doc.id returning * into doc;
    perform private.check(found, 'That store is outside your reach.');
    inked := true;
    if doc.kind = 'product' then perform private.bring_money(doc); end if;
  end if;

  step := 'submit';
  if handover.delivered_at is not null and doc.status <> 'void' and (inked or not was_held) then
    if asked ? 'notes' and doc.notes is distinct from asked ->> 'notes' then
      update rn_invoices set notes = asked ->> 'notes' where id = doc.id;
    end if;
    -- This change of status has a statement of its own, because the goods come off the van's stock by it.
    update rn_invoices set status = 'issued' where id = doc.id and status = 'draft';
    update rn_invoices set status = 'signed', delivered_at = handover.delivered_at, delivered_by = handover.delivered_by,
      doc_date = coalesce(handover.doc_date, doc_date), week_ending = coalesce(handover.week_ending, week_ending)
    where id = doc.id and status in ('issued', 'ordered');
    perform private.check(found or doc.status = 'signed', 'That store is outside your reach.');
  end if;
  return recorded;
exception when others then
  if not private.is_refusal(sqlstate) then raise; end if;
  raise exception using errcode = sqlstate, message = sqlerrm, detail = step, hint = asked ->> 'id';
end $$;

-- Paper that was made and perhaps signed without signal: all of it raised, then each document's ink, money and handover, before anybody else can
-- change what the store has signed for. `p_docs` as `rn_paper_raise` takes them, with `payment` and `submit`. A refused signature leaves the paper
-- and tells its step; the device keeps the ink. Ink that has landed unheard and was cleared since does not come back: `cleared` names its documents.
-- `waiting` is the money that the store's next invoice is paid with. `p_seal` is that of the van which has given the goods.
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
  select jsonb_agg(case when is_cleared then d || '{"ink": null, "payment": null, "submit": null}' else d end order by nth),
    coalesce(array_agg((d -> 'head' ->> 'id')::uuid) filter (where is_cleared), '{}')
  into p_docs, cleared
  from jsonb_array_elements(p_docs) with ordinality a (sent, nth)
  cross join lateral (select private.beside(sent) as d) b
  cross join lateral (select private.was_cleared((d -> 'head' ->> 'id')::uuid, d -> 'ink') as is_cleared) c;
  perform set_config('fieldhand.van', private.van_named(p_seal, (
    select coalesce(max((d #>> '{ink,signed_at}')::timestamptz), now()) from jsonb_array_elements(p_docs) d))::text, true);
  answer := private.raise_paper(p_visit, p_docs, '{}', null, '[]') || jsonb_build_object('cleared', cleared);
  if answer ? 'refused' then return answer; end if;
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

-- Signs an agreement or a receipt for the machines that were on it when it was shown (`p_seen`, each with its `id`). Answers what `rn_equipment`
-- does, and `signed`: false if somebody else has signed the paper, or if a machine was added, removed or changed. Then nothing was written. If this
-- login can't see the paper any more, the whole answer is null.
-- The signature is refused if no machine is left on the paper, or if one on a receipt stands at the store again. Machines that were taken back leave
-- an agreement before it is signed.
create or replace function rn_equipment_sign(p_paper uuid, p_seen jsonb, p_ink jsonb) returns jsonb language plpgsql as $$
declare
  papers constant regclass := case when exists (select from rn_equipment_agreements where id = p_paper)
    then 'rn_equipment_agreements' else 'rn_equipment_returns' end;
  ink constant rn_equipment_returns := jsonb_populate_record(null::rn_equipment_returns, p_ink);
  paper rn_equipment_returns;
  signed boolean;
  machines rn_account_equipment[];
  still_there text;
begin
  execute format('select private.enter_store(account_id), private.lock_machines(account_id) from %s where id = $1', papers) using p_paper;
  execute format('select (jsonb_populate_record(null::rn_equipment_returns, to_jsonb(p))).* from %s p where id = $1 for no key update', papers)
    into paper using p_paper;
  if paper.id is null then return null; end if;
  if paper.signature is not null or paper.signed_on_paper then
    signed := (paper.signature, paper.signed_on_paper, paper.signed_name, paper.signed_at)
      is not distinct from (ink.signature, coalesce(ink.signed_on_paper, false), ink.signed_name, ink.signed_at);
  else
    machines := array(select e from rn_account_equipment e where return_id = p_paper or agreement_id = p_paper and removed_on is null);
    signed := not exists (
      select from unnest(machines) e full join jsonb_array_elements(p_seen) seen on e.id = (seen ->> 'id')::uuid
      where (to_jsonb(e) @> seen) is not true);
    if signed then
      select part_no into still_there from unnest(machines) where return_id = p_paper and removed_on is null limit 1;
      perform private.check(machines <> '{}', 'No machine is left on this paper, so there is nothing to sign for.');
      perform private.check(still_there is null, still_there || ' stands at the store again. Collect it on another receipt first.');
      perform private.leave_agreement(p_paper);
      execute format('update %s set signature = $2, signed_on_paper = $3, signed_name = $4, signed_title = $5, signed_at = $6, status = ''signed'', '
        || 'updated_at = now() where id = $1', papers)
        using p_paper, ink.signature, coalesce(ink.signed_on_paper, false), ink.signed_name, ink.signed_title, ink.signed_at;
    end if;
  end if;
  return rn_equipment(paper.account_id) || jsonb_build_object('signed', signed);
end $$;

-- Takes the machines that the store has given back off an agreement, even if it was printed already. Once it is signed, it keeps them.
create function private.leave_agreement(paper uuid) returns void
language sql security definer set search_path = public, pg_temp as $$
  update rn_account_equipment e set agreement_id = null
  from rn_equipment_agreements a
  where a.id = paper and agreement_id = paper and removed_on is not null and a.signature is null and not a.signed_on_paper
    and e.account_id in (select * from private.worked_accounts()) $$;
