-- Trigger for documents: gives a new one its number, and notes when a document was signed, sent to the warehouse, handed over or voided.
create or replace function private.stamp_invoice() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  inked constant boolean := new.signature is not null or new.signed_on_paper;
begin
  if tg_op = 'INSERT' then
    if current_setting('fieldhand.numbers', true) = 'last' then
      -- The document has its id here until `private.number_paper` gives it a number, at the end of the request.
      new.document_no := new.id;
    else
      -- The call is locked before the number, as in `rn_paper_raise`. In another order, two requests could wait for each other.
      perform from rn_visits where id = new.visit_id for no key update;
      perform private.await_number(new.distributor_id);
      -- While this was waiting, the same document may have been saved by an earlier try. It's then refused by its primary key, and no number is spent
      -- on it.
      perform from rn_invoices where id = new.id for key share;
      if found then return new; end if;
      new.document_no := private.next_number(new.distributor_id);
    end if;
    new.is_test := coalesce((select proving_mode from rn_distributor_settings where distributor_id = new.distributor_id), false);
    new.salesperson := private.salesperson(new);
  else
    if new.pulled_by is distinct from old.pulled_by then new.pulled_at := case when new.pulled_by is not null then now() end; end if;
    if not inked and (old.signature is not null or old.signed_on_paper) then
      perform private.clear_ink(old.id, old.signature, old.signed_at, private.signed_for(old));
      new.signature_cleared_at := now(); new.signature_cleared_by := auth.uid(); new.signature_clears := old.signature_clears + 1;
      if new.status = 'signed' then new.status := case when new.ordered_at is null then 'issued' else 'ordered' end; end if;
    end if;
  end if;

  new.signed_at := case when inked then coalesce(new.signed_at, now()) end;
  new.ink_id := case when inked then new.ink_id end;
  if new.status is distinct from old.status then
    if new.status = 'ordered' then new.ordered_at := coalesce(new.ordered_at, now()); end if;
    if new.status = 'void' then new.voided_at := coalesce(new.voided_at, now()); end if;
    if new.status = 'signed' then
      new.delivered_at := coalesce(new.delivered_at, now());
      new.delivered_by := coalesce(new.delivered_by, auth.uid());
    end if;
  end if;
  return new;
end $$;
