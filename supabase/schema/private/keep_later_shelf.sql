-- Trigger for updates that are older than the shelf line: they change nothing. What a rep changes on the shelf during a call is sent together with
-- the call, and this can be days later.
create or replace function private.keep_later_shelf() returns trigger language plpgsql as $$
begin
  return old;
end $$;
