create or replace function private.stamp_opened() returns trigger language plpgsql as $$
begin
  new.opened_at := coalesce(old.opened_at, now());
  return new;
end $$;
