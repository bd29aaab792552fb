-- Trigger for tables whose `updated_at` is the database's clock.
create or replace function private.touch() returns trigger language plpgsql as $$
begin
  new.updated_at := now();
  return new;
end $$;
