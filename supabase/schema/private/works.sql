-- Whether the signed-in login may do a rep's work: reps, sales managers and admins may. Drivers, warehouse people and the logins of stores may not.
create or replace function private.works() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from private.me where works);
end $$;
