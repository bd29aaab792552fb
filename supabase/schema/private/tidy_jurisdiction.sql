create or replace function private.tidy_jurisdiction() returns trigger language plpgsql as $$
begin
  new.jurisdiction := upper(btrim(new.jurisdiction));
  return new;
end $$;
