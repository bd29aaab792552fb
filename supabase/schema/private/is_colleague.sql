-- Whether a record may name this person. Anybody of the distributor may be named, because work that was held on a device is sent by whoever is signed
-- in there by then. A deleted login passes, too: otherwise the last calls of a rep who has left could never be sent.
create or replace function private.is_colleague(person uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return not exists (select from profiles where id = person and distributor_id is distinct from private.my_distributor());
end $$;
