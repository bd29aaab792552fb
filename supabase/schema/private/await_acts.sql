-- Trigger for rows that give rights to logins. A row is only deleted once these logins have finished the act that they are in the middle of: each act
-- locks its login's row in `profiles` (`private.hold`).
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
