-- A hash of a text that only the database can make. Pages get it and hand it back, for instance as the mark of the document that somebody signs. From
-- a plain hash, people who know all of the text but one figure could find that figure by trying.
create or replace function private.sealed(text) returns text language sql stable security definer set search_path = public, pg_temp as $$
  select encode(sha256(convert_to(words || $1, 'UTF8')), 'hex') from private.secret $$;
