-- Trigger for lines of calls: if more is ordered on a finished call, that call can bill special orders that have arrived since it was over.
create or replace function private.order_late() returns trigger language plpgsql as $$
begin
  if exists (select from rn_visits where id = new.visit_id and status = 'complete') then perform private.reopen(new.visit_id); end if;
  return null;
end $$;
