-- A draft goes along with other paper of its call that is void by now, and what was taken for it waits there. Answers its id, or none where it
-- doesn't stand as it was seen.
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
