-- The test of a row rule that refuses with a sentence for the person instead of the engine's words.
create or replace function private.check(ok boolean, why text) returns boolean language plpgsql parallel safe as $$
begin
  if ok then return true; end if;
  raise exception '%', why;
end $$;
