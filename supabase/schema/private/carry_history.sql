-- A store takes its history along to another territory. What it is called by now the bundle says, whose version this raises, too.
create or replace function private.carry_history() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  update rn_history_months set territory_id = new.territory_id where account_id = new.id;
  update rn_history_products set territory_id = new.territory_id where account_id = new.id;
  update rn_history_visits set territory_id = new.territory_id where account_id = new.id;
  return null;
end $$;
