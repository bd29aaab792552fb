-- Whether a payment stands on a turned-in sheet, so that it can't change any more. A payment in an earlier week that was reopened can still change,
-- even if later weeks are turned in.
create or replace function private.is_turned_in(payment rn_payments) returns boolean
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  return private.is_told(payment.week_ending, payment.account_id)
    and private.open_week(payment.week_ending, payment.account_id) <> payment.week_ending;
end $$;
