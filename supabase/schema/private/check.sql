-- Answers true if `ok` is true, and otherwise refuses with the sentence `why`, which pages show as it is. Row rules and triggers call this function,
-- so that people don't have to read Postgres's words. Only sentences that end with "is outside your reach." are shown otherwise: `data/client.ts`
-- recognises them by these words, and replaces them.
create or replace function private.check(ok boolean, why text) returns boolean language plpgsql parallel safe as $$
begin
  if ok then return true; end if;
  raise exception '%', why;
end $$;
