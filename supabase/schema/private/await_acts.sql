-- These give reach, too: whoever takes one away waits for the acts of the logins that have it.
create or replace function private.await_acts() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
declare
  gone constant jsonb := to_jsonb(old);
begin
  perform from profiles
  where id = (gone ->> 'person_id')::uuid or not gone ? 'person_id' and distributor_id = old.distributor_id and role = old.role
  order by id for no key update;
  return old;
end $$;
