create or replace function private.is_our_store(store uuid) returns boolean
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return exists (select from accounts where id = store and distributor_id = private.my_distributor());
end $$;
