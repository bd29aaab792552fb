-- Trigger that takes a store's history along when the store goes to another territory. If only the store's name changes, the trigger still writes
-- the rows of its history, as they were. This raises the history's version, so that devices read `rn_history_bundle` again, which has the name.
create or replace function private.carry_history() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_history_months set territory_id = new.territory_id where account_id = new.id;
  update rn_history_products set territory_id = new.territory_id where account_id = new.id;
  update rn_history_visits set territory_id = new.territory_id where account_id = new.id;
  return null;
end $$;
