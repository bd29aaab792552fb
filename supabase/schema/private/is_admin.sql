create or replace function private.is_admin() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from private.me where is_admin);
end $$;
