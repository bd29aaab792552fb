-- Takes payments off the check-in because their money was not kept: their documents are void now, and it was given back or never received. Payments
-- that don't wait any more (`rn_waiting_money`) are left out. If the week of a payment is turned in, that week stays as it is, and the open week gets
-- the same amount below 0. Answers the sum that has come off.
create or replace function rn_money_back(p_ids uuid[]) returns numeric
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  store uuid;
  payment rn_payments;
  today date;
  sum numeric := 0;
begin
  for store in select distinct account_id from rn_payments where id = any (p_ids) order by account_id loop
    perform private.work_store(store);
    perform private.await_money(store);
  end loop;
  for payment in select p.* from rn_payments p where id in (select id from rn_waiting_money where id = any (p_ids)) loop
    sum := sum + payment.amount;
    if private.is_turned_in(payment) then
      today := private.today(payment.distributor_id);
      insert into rn_payments (returns, distributor_id, account_id, territory_id, method, amount, reference, received_on, week_ending, received_by)
      select payment.id, payment.distributor_id, payment.account_id, (select territory_id from accounts where id = payment.account_id),
             payment.method, -payment.amount, concat_ws(' ', 'not kept:', document_no, payment.reference), today,
             private.open_week(private.pay_week(today, payment.distributor_id), payment.account_id), auth.uid()
      from rn_invoices where id = payment.invoice_id;
    else
      delete from rn_payments where id = payment.id;
    end if;
  end loop;
  return sum;
end $$;
