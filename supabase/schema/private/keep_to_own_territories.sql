-- Calls and payouts keep the territory that their store was on, even when that territory has been deleted. So there is no foreign key that would
-- refuse a territory of another distributor. If a page writes one, this puts the store's territory in its place.
create or replace function private.keep_to_own_territories() returns trigger language plpgsql as $$
begin
  if new.territory_id is distinct from old.territory_id and not exists (select from territories where id = new.territory_id) then
    new.territory_id := (select territory_id from accounts where id = new.account_id);
  end if;
  return new;
end $$;
