-- Money that a signature leaves as it was taken: it came with earlier paper, or its week is turned in.
create or replace function private.is_booked(payment rn_payments) returns boolean language plpgsql stable as $$
begin
  return payment.moved_from is not null or private.is_turned_in(payment) and not private.is_admin();
end $$;
