create or replace function private.my_distributor() returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return (select distributor_id from private.me);
end $$;
