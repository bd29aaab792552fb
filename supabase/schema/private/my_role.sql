create or replace function private.my_role() returns text
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select role from private.me);
end $$;
