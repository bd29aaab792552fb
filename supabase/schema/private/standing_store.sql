create or replace function private.standing_store(store uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select id from accounts where id = store), (select kept from private.copies where id = store), store);
end $$;
