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
