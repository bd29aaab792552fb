-- Where the store stood that day, a row goes on saying when that territory is gone. So no key can tell it from another distributor's.
create or replace function private.keep_to_own_territories() returns trigger language plpgsql as $$
begin
  if new.territory_id is distinct from old.territory_id and not exists (select from territories where id = new.territory_id) then
    new.territory_id := (select territory_id from accounts where id = new.account_id);
  end if;
  return new;
end $$;
