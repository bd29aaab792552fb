-- Signs documents, and writes all that goes along with the signature: purchase order numbers, payments, the signer's name and, if asked, the handover
-- of the goods. The page's `data/sign.ts` describes the answer. Nothing is written if the first document has changed since it was shown, or if the
-- van lacks more than is allowed or agreed to.
--   p_docs     the document that is open on the screen comes first. Each has its `id` and, unless it was signed without signal, the `mark` with which
--              it was shown. `customer_po` and `notes` are there only if they change. `unheard`: purchase order numbers that were sent for the
--              document before, and got no answer
--   p_ink      `ink_id`, `signature` or `signed_on_paper`, `signed_at`, `received_by`, `paid_by`. Null for the handover alone
--   p_payment  `id`, `method`, `amount`, `reference`, `received_on`, `week_ending`; without `amount`, the store has handed over nothing. It is for
--              the first document; in a list, each payment names its document in `invoice_id`. Null if the store wasn't asked for money
--   p_submit   `delivered_at`, `delivered_by`, `doc_date`, `week_ending`, and `short`: what the van lacks, if somebody has agreed to that. Null for
--              the signature alone
create or replace function rn_sign(p_docs jsonb, p_ink jsonb default null, p_payment jsonb default null, p_submit jsonb default null)
returns jsonb language plpgsql as $$
declare
  ink rn_invoices := jsonb_populate_record(null::rn_invoices, p_ink);
  paid rn_payments;
  paid_by constant text := ink.paid_by;
  handover constant rn_invoices := jsonb_populate_record(null::rn_invoices, p_submit);
  was_held constant boolean := not p_docs -> 0 ? 'mark';
  first constant uuid := p_docs -> 0 ->> 'id';
  payments constant jsonb := case jsonb_typeof(p_payment)
    when 'array' then p_payment else jsonb_build_array(coalesce(nullif(p_payment, 'null'), '{}') || jsonb_build_object('invoice_id', first)) end;
  doc rn_invoices;
  asked jsonb;
  seen uuid[] := '{}';
  giving uuid[] := '{}';
  moved uuid[] := '{}';
  van jsonb;
  there numeric;
  recorded numeric;
  signer text;
begin
  perform private.enter_store(private.store_of(first));
  -- This is the first lock of `private.lock_call`: it waits while somebody saves the call or makes its paper.
  perform pg_advisory_xact_lock(hashtextextended((select visit_id from rn_invoices where id = first)::text, 0));

  -- Everybody locks documents in the order of their ids. Otherwise, two people could wait for each other.
  perform from rn_invoices where id = any (array(select (d ->> 'id')::uuid from jsonb_array_elements(p_docs) d)) order by id for no key update;
  -- A document is only signed if it is still as it was shown, or if it has this very signature already, because an answer was lost.
  for asked in select d from jsonb_array_elements(p_docs) with ordinality a (d, nth) order by nth loop
    select * into doc from rn_invoices where id = (asked ->> 'id')::uuid;
    -- Somebody else may have signed in on the device while its held paper was being sent. The refusal keeps the signature on the device.
    perform private.check(doc.id is not null or not was_held, 'That store is outside your reach.');
    if doc.id is not null and (was_held or doc.status <> 'void' and (private.mark(doc) = asked ->> 'mark' or case when p_ink is null
        then doc.status = 'signed' and (doc.delivered_at, doc.delivered_by) = (handover.delivered_at, handover.delivered_by)
        else doc.ink_id = ink.ink_id end)) then
      seen := seen || doc.id;
      -- The van isn't checked again for a document that is signed already, and isn't handed over now.
      if p_submit is not null or doc.signature is null and not doc.signed_on_paper then giving := giving || doc.id; end if;
    elsif asked ->> 'id' = first::text then
      return jsonb_build_object('moved', array[first], 'paper', rn_paper(first));
    else
      moved := moved || (asked ->> 'id')::uuid;
    end if;
  end loop;

  -- If the paper was signed without signal, its goods have left the van already, so there is nothing to check.
  if not was_held then
    if p_submit is not null then perform private.lock_van(private.giving_van(i)) from rn_invoices i where id = first; end if;
    -- The signature is given now, whatever the device's clock says: stock counts of the van are compared with this moment, to tell which came first.
    if ink.signed_at is not null then ink.signed_at := clock_timestamp(); end if;
    van := private.check_van(giving);
    if (van ->> 'stops')::boolean or p_submit is not null and van -> 'short' not in ('[]', coalesce(p_submit -> 'short', '[]')) then
      return van || jsonb_build_object('moved', moved);
    end if;
  end if;

  for asked in select d from jsonb_array_elements(p_docs) with ordinality a (d, nth) where (d ->> 'id')::uuid = any (seen) order by nth loop
    select * into paid from jsonb_populate_recordset(null::rn_payments, payments) where invoice_id = (asked ->> 'id')::uuid;
    ink.paid_by := case when found then paid_by end;
    there := private.sign_document(asked, ink, paid, handover, was_held);
    recorded := coalesce(recorded, there);
  end loop;
  if p_ink is not null then
    signer := private.remember_signer((select account_id from rn_invoices where id = first), ink.ink_id, ink.received_by);
  end if;
  return jsonb_build_object('moved', moved, 'recorded', recorded, 'signer', signer, 'paper', rn_paper(first));
end $$;
