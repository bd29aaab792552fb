-- Trigger for rows that stay with their store; its argument says so.
create or replace function private.keep_store() returns trigger language plpgsql as $$
begin
  perform private.check(new.account_id = old.account_id, tg_argv[0]);
  return new;
end $$;

-- Keeps a store for somebody who changes who serves it: goods that arrive at this moment wait, and go the new way.
create or replace function private.keep_store(store uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform from profiles where id = auth.uid() for share;
  perform from accounts where id = store for no key update;
end $$;
