-- Trigger that counts again what a store got when a page changes the status of its call, for instance when somebody closes a call whose documents are
-- all void. When documents change, `private.settle_call` does that.
create or replace function private.count_closed_call() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_went(new.id);
  return null;
end $$;
