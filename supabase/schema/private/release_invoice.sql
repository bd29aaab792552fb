-- Trigger for a document that is deleted: its special orders go onto another document of its call, or wait again.
create or replace function private.release_invoice() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- Money that was taken on a draft is deleted with it. A payment that had moved there from a void document was booked before, and goes back. A
  -- payment that is older than the draft stays: it was taken on a submitted document that had the same id.
  if old.status = 'draft' then
    delete from rn_payments
    where invoice_id = old.id and distributor_id = old.distributor_id and moved_from is null and created_at >= old.created_at;
    update rn_payments set invoice_id = moved_from, moved_from = null
    where invoice_id = old.id and distributor_id = old.distributor_id and moved_from is not null;
  end if;
  perform private.carry_special_orders(old.id, true);
  return old;
end $$;
