-- Trigger for lines of calls. By itself, a finished call doesn't bill special orders that arrive later. If more is ordered on such a call, this lets
-- it bill them after all, until the transaction ends (`private.reopen`).
create or replace function private.order_late() returns trigger language plpgsql as $$
begin
  if exists (select from rn_visits where id = new.visit_id and status = 'complete') then perform private.reopen(new.visit_id); end if;
  return null;
end $$;
