-- A call whose paper is all void is closed by hand.
create or replace function private.count_closed_call() returns trigger
language plpgsql security definer set search_path = public, pg_temp as $$
begin
  perform private.count_what_went(new.id);
  return null;
end $$;
