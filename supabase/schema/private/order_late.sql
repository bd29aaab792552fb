create or replace function private.order_late() returns trigger language plpgsql as $$
begin
  if exists (select from rn_visits where id = new.visit_id and status = 'complete') then perform private.reopen(new.visit_id); end if;
  return null;
end $$;
