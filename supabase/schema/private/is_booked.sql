-- Whether a payment stays as it is when its document is signed: it was taken on an earlier document, or its week is turned in and the login isn't an
-- administrator's.
create or replace function private.is_booked(payment rn_payments) returns boolean language plpgsql stable as $$
begin
  return payment.moved_from is not null or private.is_turned_in(payment) and not private.is_admin();
end $$;
