-- The store that stands for `store` now: the one that was kept, if `store` was deleted as its copy, otherwise `store` itself.
create or replace function private.standing_store(store uuid) returns uuid
language plpgsql stable security definer parallel safe set search_path = public, pg_temp as $$
begin
  return coalesce((select id from accounts where id = store), (select kept from private.copies where id = store), store);
end $$;
