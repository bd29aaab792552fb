-- Writes what one document has of a signature. Answers the payment that stood there already. A refusal names its step and the document.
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
  -- One that has landed with this ink may have been corrected since: only what an earlier press has left there makes way.
  if asked ? 'customer_po' and doc.customer_po is distinct from asked ->> 'customer_po'
    and ((doc.ink_id = ink.ink_id) is not true or asked -> 'unheard' @> jsonb_build_array(doc.customer_po)) then
    update rn_invoices set customer_po = asked ->> 'customer_po' where id = doc.id;
  end if;

  step := 'ink';
  inked := doc.signature is not null or doc.signed_on_paper;
  has_landed := inked and doc.ink_id = ink.ink_id;
  -- What was signed last stands.
  makes_way := inked and doc.status <> 'void' and case when was_held then doc.signed_at < ink.signed_at
    -- An answer was lost, and by now somebody has drawn, written or paid otherwise.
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

  -- Before the ink, which fixes it. What has landed before may have been handed back since.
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
    -- By itself: the van's stock moves on exactly this.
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
