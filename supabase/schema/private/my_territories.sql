-- Those in anybody's reach: `see_all_territories` opens them to warehouse people and drivers too, to read reports.
create or replace function private.my_territories() returns uuid[]
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  if private.works() then return private.worked_territories(); end if;
  return array (select t.id from private.me m join territories t on t.distributor_id = m.distributor_id where m.sees_all);
end $$;
