create or replace function private.release_invoice() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  -- Money taken on a draft goes with it. What had moved there from void paper was booked before, and goes back; what is older than the draft
  -- was taken on submitted paper that had its id.
  if old.status = 'draft' then
    delete from rn_payments
    where invoice_id = old.id and distributor_id = old.distributor_id and moved_from is null and created_at >= old.created_at;
    update rn_payments set invoice_id = moved_from, moved_from = null
    where invoice_id = old.id and distributor_id = old.distributor_id and moved_from is not null;
  end if;
  perform private.carry_special_orders(old.id, true);
  return old;
end $$;
