create or replace function private.keep_name() returns trigger language plpgsql security definer set search_path = public, pg_temp as $$
begin
  insert into private.gone_logins values (old.id, old.distributor_id, coalesce(private.joined('', old.name), old.email))
  on conflict (id) do update set name = excluded.name;
  return null;
end $$;
