-- A record may name anybody of the distributor: work held on a device is sent under whichever login is there by then.
-- Somebody whose login is gone passes too, or the last calls of a rep who left could never be sent.
create or replace function private.is_colleague(person uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return not exists (select from profiles where id = person and distributor_id is distinct from private.my_distributor());
end $$;
