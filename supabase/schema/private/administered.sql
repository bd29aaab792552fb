-- The distributor that the signed-in login is an admin of; null if it is no admin.
create or replace function private.administered() returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select distributor_id from private.me where is_admin);
end $$;
