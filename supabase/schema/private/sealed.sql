create or replace function private.sealed(text) returns text language sql stable security definer set search_path = public, pg_temp as $$
  select encode(sha256(convert_to(words || $1, 'UTF8')), 'hex') from private.secret $$;
