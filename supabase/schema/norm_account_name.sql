-- A store's name in the form in which names are compared: in lower case, and with single blanks. `norm` in `public/session/names.ts` does the same
-- for pages.
create or replace function norm_account_name(text) returns text language sql immutable parallel safe as $$
  select lower(btrim(regexp_replace($1, '[\t-\r \u00a0\u1680\u2000-\u200a\u2028\u2029\u202f\u205f\u3000\ufeff]+', ' ', 'g'))) $$;
