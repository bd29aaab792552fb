-- Trigger for planned calls that a page writes: the login has to work the store, and the visit that made a call has to be one to the same store.
create or replace function private.guard_planned_call() returns trigger language plpgsql as $$
begin
  -- If the store is just being moved, this waits, and then takes the new territory. The move takes along only calls that were planned before it.
  if tg_op = 'INSERT' then
    perform private.work_store(new.account_id);
    new.territory_id := coalesce((select territory_id from accounts where id = new.account_id), new.territory_id);
  end if;
  perform private.check(tg_op = 'INSERT' or new.account_id = old.account_id
    and (new.territory_id = old.territory_id or new.territory_id = any (private.worked_territories())),
    'This calendar is outside your reach.');
  perform private.check(new.visit_id is not distinct from old.visit_id
    or new.visit_id is null or exists (select from rn_visits where id = new.visit_id and account_id = new.account_id),
    'That visit was made to another store.');
  return new;
end $$;
