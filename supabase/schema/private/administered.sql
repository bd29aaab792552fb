-- The distributor, for an admin role alone.
create or replace function private.administered() returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select distributor_id from private.me where is_admin);
end $$;
