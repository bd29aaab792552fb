create or replace function private.keep_id() returns trigger language plpgsql as $$
begin
  new.id := old.id;
  return new;
end $$;
