-- What a call changes of the shelf goes along with it, and can be on its way for days.
create or replace function private.keep_later_shelf() returns trigger language plpgsql as $$
begin
  return old;
end $$;
