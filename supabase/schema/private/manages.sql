-- Whether the signed-in login is a sales manager or an admin.
create or replace function private.manages() returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from private.me where is_admin or role = 'sales_manager');
end $$;
