-- Deletes a draft because another document of its call was voided (`p_void`): the goods of a call go out in one delivery, so its open documents are
-- deleted or voided together. Money that was taken for the draft moves to the void document, and waits there for the store's next invoice. Answers
-- the draft's id, or an empty list if the document is no draft any more, or was signed or cleared since it was shown (`p_signed_at`).
create or replace function rn_draft_along(p_draft uuid, p_void uuid, p_signed_at timestamptz default null) returns uuid[] language plpgsql as $$
begin
  perform private.work_store(private.store_of(p_void));
  perform from rn_invoices where id = p_draft and status = 'draft' and signed_at is not distinct from p_signed_at for update;
  if not found then return '{}'; end if;
  update rn_payments set invoice_id = p_void where invoice_id = p_draft;
  delete from rn_invoices where id = p_draft;
  perform private.check(found, 'That store is outside your reach.');
  return array[p_draft];
end $$;
