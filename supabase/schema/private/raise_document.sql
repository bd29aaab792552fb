-- Makes a document for a call, unless a document of the same kind bills these goods already or still can. Answers the `id` of the new or the existing
-- document, and whether it was `made` for this request, now or when the request was sent before.
--   asked   `head`, `lines` and `ink` as a device holds them. A head without a `kind` names an existing document, which is submitted to the warehouse
--           if the head has the status `ordered`
--   beside  documents that the person was shown and wants left as they are
create or replace function private.raise_document(call uuid, asked jsonb, beside uuid[], out id uuid, out made boolean)
language plpgsql as $$
declare
  head constant rn_invoices := jsonb_populate_record(null::rn_invoices, asked -> 'head');
  lines constant jsonb := coalesce(asked -> 'lines', '[]');
  standing uuid[];
  free uuid[];
  beside_delivery boolean;
begin
  id := head.id;
  made := head.kind is not null;
  if made and exists (select from rn_invoices i where i.id = head.id) then
    -- The document has landed before. If its signature comes only now, it gets the lines that were signed for: the old ones are deleted here.
    if asked -> 'ink' <> 'null' and private.state_of_lines(head.id) = 'open' then delete from rn_invoice_lines where invoice_id = head.id; end if;
    -- Its lines are missing if they were deleted just now, or if an older page had sent the document without them. A void document may have lost its
    -- lines since, and gets none.
    if not exists (select from rn_invoice_lines where invoice_id = head.id)
      and exists (select from rn_invoices i where i.id = head.id and status <> 'void') then
      perform private.write_rows('rn_invoice_lines', lines);
    end if;
    return;
  end if;

  standing := array(
    select i.id from rn_invoices i
    where i.visit_id = call and i.status <> 'void' and case when made
      then i.id <> all (beside) and (i.kind, coalesce(i.product_kind, 'product')) = (head.kind, coalesce(head.product_kind, 'product'))
      else i.id = head.id end
    order by i.status = 'signed', i.created_at, i.id);
  free := array(
    select i.id from unnest(standing) with ordinality s (id, nth) join rn_invoices i using (id)
    where private.state_of_lines(i.id) = 'open' and not (made and private.is_again(i)) order by nth);
  beside_delivery := free <> '{}' and head.status is distinct from 'ordered'
    and not exists (select from rn_invoices i where i.id = any (free) and i.status <> 'ordered');
  -- A document that is signed already is always made. Any other is made if the call has none of this kind outside `beside`, or if the call owes
  -- something that no open document can bill. If it is made though the call owes nothing, somebody has agreed to a second set of documents (`again`).
  if made and (standing = '{}' or asked -> 'ink' <> 'null' or (free = '{}' or beside_delivery) and private.is_owed(call, head, beside_delivery)) then
    perform private.write_rows('rn_invoices', jsonb_build_array(asked -> 'head' || jsonb_build_object('visit_id', call,
      'account_id', private.standing_store(head.account_id), 'again', standing = '{}' and beside <> '{}' and not private.is_owed(call, head))));
    -- Beside a delivery, `private.follow_call` writes the lines later, because this document bills only what the delivery doesn't. A signed document
    -- gets its own lines.
    if not beside_delivery or asked -> 'ink' <> 'null' then perform private.write_rows('rn_invoice_lines', lines); end if;
    return;
  end if;

  made := false;
  -- An existing document takes the place of the requested one. If the requested one was for a driver to deliver, an existing draft goes to the
  -- driver. If several documents can still change, nobody can tell which of them is meant, so all stay as they are.
  id := coalesce(free[1], standing[1], id);
  if cardinality(free) = 1 then
    update rn_invoices i set status = 'ordered', ordered_at = head.ordered_at
    where i.id = free[1] and head.status = 'ordered' and i.status = 'draft' and i.kind <> 'credit';
  end if;
end $$;
