-- Trigger that refuses to move a row to another store. Its argument is the message.
create or replace function private.keep_store() returns trigger language plpgsql as $$
begin
  perform private.check(new.account_id = old.account_id, tg_argv[0]);
  return new;
end $$;

-- Locks a store while a rep takes over its delivery from the driver. A special order that arrives at this moment waits for that, and then goes to the
-- rep's van.
create or replace function private.keep_store(store uuid) returns void
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform from profiles where id = auth.uid() for share;
  perform from accounts where id = store for no key update;
end $$;
