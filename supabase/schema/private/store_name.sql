create or replace function private.store_name(store uuid) returns text language sql stable as $$ select name from accounts where id = store $$;
