-- The territories about which the signed-in login may read reports: those at whose stores it may work. Drivers and warehouse people may read about
-- all if their role has the capability `see_all_territories`, otherwise about none.
create or replace function private.my_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  if private.works() then return private.worked_territories(); end if;
  return array (select t.id from private.me m join territories t on t.distributor_id = m.distributor_id where m.sees_all);
end $$;
