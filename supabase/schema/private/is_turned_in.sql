-- Money of such a week is still put right there.
create or replace function private.is_turned_in(payment rn_payments) returns boolean
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return private.is_told(payment.week_ending, payment.account_id)
    and private.open_week(payment.week_ending, payment.account_id) <> payment.week_ending;
end $$;
