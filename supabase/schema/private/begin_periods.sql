-- Trigger for territories without a `periods_began_on`: their first check-in sheet begins with the present week.
create or replace function private.begin_periods() returns trigger language plpgsql as $$
begin
  new.periods_began_on := private.pay_week(private.today(new.distributor_id), new.distributor_id) - 6;
  return new;
end $$;
