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
